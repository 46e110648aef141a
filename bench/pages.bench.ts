import { Pages } from "../test/support/pages.ts";
import type { Figure } from "./figure.ts";
import { measureAccessMap } from "./pages/accessMap.ts";
import { measureDevices } from "./pages/devices.ts";
import { measureEmployees } from "./pages/employees.ts";
import { measurePhotoVerification } from "./pages/photoVerification.ts";
import { measureReports } from "./pages/reports.ts";
import { measureSynchronisation } from "./pages/synchronisation.ts";

/** What the browser has to do for pages that are open all day, or that show a lot. */
export default async function measure(): Promise<Figure[]> {
  const pages = await Pages.start();
  try {
    return [
      ...(await measureDevices(pages)),
      await measureEmployees(pages),
      await measureAccessMap(pages),
      await measureSynchronisation(pages),
      await measurePhotoVerification(pages),
      await measureReports(pages),
    ];
  } finally {
    await pages.stop();
  }
}
