/*
 * Starts the screen once the texts are there: the table is built first, then the zones are
 * awaited, and only then are the doors requested.
 */
import "./index.css";
import type { ListedZone } from "../../../src/routes/mangment/objectsController.ts";
import { askUntilOk } from "../../runtime/polls.ts";
import { pointColumns } from "./columns.ts";
import { drawPoints } from "./points.ts";
import { useZones } from "./zones.ts";

document.addEventListener("lang-ready", async () => {
  const table = drawPoints(pointColumns());
  // Without them every door would seem to lead nowhere.
  useZones(await askUntilOk<ListedZone[]>("objectList", { nothing: [] }));
  void table.open("passagePoints");
});
