/*
 * Joins the list of departments with its editor.
 */
import "./index.css";
import { DepartmentEditor } from "./editor.ts";
import { listDepartments } from "./list.ts";

document.addEventListener("lang-ready", () => {
  new DepartmentEditor(listDepartments());
});
