import "./index.css";
import { getUtcTimeZones } from "../../widgets/timeZones.ts";
import { startCard } from "./controllers/card.ts";
import { startDoors } from "./controllers/doors.ts";
import { startHistory } from "./controllers/history.ts";
import { startNewcomers } from "./controllers/newcomers.ts";
import { startConverterForm } from "./converters/form.ts";
import { startConverterReplacement } from "./converters/replacement.ts";
import { startFirmware } from "./firmware.ts";
import { startTabs } from "./tabs.ts";

document.addEventListener("lang-ready", () => {
  startTabs();
  startConverterForm();
  startConverterReplacement();
  startDoors();
  startCard();
  startHistory();
  startNewcomers();
  startFirmware();
  void getUtcTimeZones();
});
