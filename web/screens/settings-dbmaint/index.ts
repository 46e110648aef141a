import "./index.css";
import type { Settings } from "../../../src/routes/SysytemSettingsController.ts";
import { find } from "../../runtime/dom.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { Schedule } from "../../widgets/schedule.ts";
import { startAdapters } from "./adapters.ts";
import { startTasks } from "./tasks.ts";
import { startTrace } from "./trace.ts";

document.addEventListener("lang-ready", async () => {
  const schedule = new Schedule(find(".j-dbmaint-config"), {
    name: "dbmaint-time",
    schedule: "dbmaint_schedule",
    state: "dbmaint_state",
    validation: "dbmaint/validate",
    ownAtFirst: "0 0 * * *",
  });
  const showLimits = startTasks();
  startTrace();
  startAdapters();
  const { ok, reply } = await QueryAjax<Settings>({ url: "system-settings", method: "GET" });
  const settings = (ok && reply.data) || undefined;
  schedule.show(settings);
  if (settings) showLimits(settings);
});
