/*
 * Builds the zone tree and its editor once lang-ready has fired.
 */
import "./index.css";
import { ZoneEditor } from "./editor.ts";
import { listZones } from "./list.ts";

document.addEventListener("lang-ready", () => {
  new ZoneEditor(listZones());
});
