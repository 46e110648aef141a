/*
 * Starts the settings and the reasons once the texts are ready.
 */
import "./index.css";
import { startReasons } from "./reasons.ts";
import { startSettings } from "./settings.ts";

document.addEventListener("lang-ready", () => {
  startSettings();
  startReasons();
});
