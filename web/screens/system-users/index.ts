/*
 * Connects the list of accounts with its editor once the language texts are ready.
 */
import "./index.css";
import { initInputFileListeners } from "../../widgets/picture.ts";
import { AccountEditor } from "./editor.ts";
import { GetSystemUsers } from "./list.ts";

document.addEventListener("lang-ready", () => {
  initInputFileListeners();
  new AccountEditor(GetSystemUsers());
});
