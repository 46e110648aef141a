import "./index.css";
import type { ListedZone } from "../../../src/routes/mangment/objectsController.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { pointColumns } from "./columns.ts";
import { drawPoints } from "./points.ts";
import { useZones } from "./zones.ts";

document.addEventListener("lang-ready", () => void GetAddedControllers());

async function GetAddedControllers(): Promise<void> {
  const { ok, reply } = await QueryAjax<ListedZone[]>({ url: "objectList", method: "GET" });
  if (!ok) return;
  useZones(reply.data ?? []);
  drawPoints(pointColumns());
}
