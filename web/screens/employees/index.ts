/*
 * Once lang-ready has fired, builds the people table and hands it to the histories and the editor.
 */
import "./index.css";
import { EmployeeEditor } from "./editor/editor.ts";
import { startHistories } from "./histories.ts";
import { GetWorkers } from "./list.ts";

document.addEventListener("lang-ready", () => {
  const people = GetWorkers();
  startHistories(people);
  new EmployeeEditor(people);
});
