/*
 * Starts the card page once the texts have come, since both calls read LANG_FILE right away.
 */
import "./index.css";
import { startHistory } from "./history.ts";
import { GetIdentifiers } from "./list.ts";

document.addEventListener("lang-ready", () => {
  GetIdentifiers().onClick("j-history", startHistory());
});
