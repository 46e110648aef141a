/*
 * Starts the parts of the maintenance page once the texts are ready. Tasks, trace and adapters
 * begin before the settings are asked for, so a slow answer holds up only the schedule and the
 * limits.
 */
import "./index.css";
import type { Settings } from "../../../src/routes/SysytemSettingsController.ts";
import { find } from "../../runtime/dom.ts";
import { askUntilOk } from "../../runtime/polls.ts";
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
  });
  const showLimits = startTasks();
  startTrace();
  startAdapters();
  const settings = await askUntilOk<Settings>("system-settings");
  schedule.show(settings);
  showLimits(settings);
});
