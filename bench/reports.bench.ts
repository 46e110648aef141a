/*
 * Measures reports on a site of 1,000 people and one of 10,000, both filled with workdays. The
 * time of a timesheet is given relative to reading the passes it is made from, and that of the
 * larger site relative to the smaller. Timesheets and workbooks are also checked for how long they
 * hold the event loop. The larger database is filled up to 1,000,000 records only for the traffic
 * report, after its other measurements are done.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { REPORT_TYPE } from "../src/core/report/generalType.ts";
import { ReportFabricaClass, type ReportForms } from "../src/core/report/reportFabricaClass.ts";
import { ReportLanguage } from "../src/core/report/reportLanguage.ts";
import type { Models } from "../src/models/registry.ts";
import { unwrap } from "../src/utils/response.ts";
import { runtimeDir } from "../src/utils/runtimeDir.ts";
import { type Figure, median } from "./figure.ts";
import { withDatabases } from "./support/databases.ts";
import { fillPassages, fillSite, fillWorkdays } from "./support/site.ts";
import { holdOf, least, repeated, timeOf } from "./support/timing.ts";

const DAY = 86_400_000;

/**
 * Ends with the last millisecond of the 31st day, 2,678,399,999, so that the first moment of the
 * next day stays out.
 */
const month = { fromDate: 0, toDate: 31 * DAY - 1 };

const english = new ReportLanguage(new Map(), "en");

/** The timesheet of everybody, with lunches and pay. It is worked out as it is taken. */
function timesheet(models: Models) {
  const choices = { sDepartmentId: 0, workZoneFlag: false, lunchTimeFlag: true, offset: "all" as const };
  const prms = { ...month, ...choices, rateFlag: 1, generalRate: 19.99 };
  return new ReportFabricaClass(models).initFlowFunc({ type: REPORT_TYPE.TIMESHEET, prms });
}

/** The first ten times that each of 10,000 people passed a door. */
function movements(models: Models) {
  const prms = { fromDate: 0, toDate: 2.5 * DAY };
  return new ReportFabricaClass(models).initFlowFunc({ type: REPORT_TYPE.MOVEMENT, prms });
}

function traffic(models: Models) {
  const prms = { fromDate: 0, toDate: Number.MAX_SAFE_INTEGER, offset: "all" as const };
  return new ReportFabricaClass(models).initFlowFunc({ type: REPORT_TYPE.TRAFFIC, prms });
}

async function shown(report: Promise<ReportForms>): Promise<void> {
  // Making the report is not enough to time it, since a timesheet is worked out only while its
  // content is taken.
  unwrap(await (await report).toGeneralFormat());
}

async function workbookOf(report: Promise<ReportForms>): Promise<void> {
  // The workbook is written to the runtime folder under the name that toExcel answers. It is
  // deleted at once, so that repeated rounds leave no files behind.
  rmSync(join(runtimeDir(), await (await report).toExcel(english)));
}

/** Accountants ask for a month of everybody, while the same process polls the doors. */
export default function measure(): Promise<Figure[]> {
  return withDatabases(async (open) => {
    const [few, many] = [await open("few"), await open("many")];
    await fillSite(few, 1000);
    await fillSite(many, 10_000);
    for (const models of [few, many]) await fillWorkdays(models);
    return compare(few, many);
  });
}

async function compare(few: Models, many: Models): Promise<Figure[]> {
  const readPasses = () => few.AccessGateWayEvent.getEventByWorker(month.fromDate, month.toDate);
  const times = { reading: [] as number[], few: [] as number[], many: [] as number[] };
  for (let round = 0; round < 5; round++) {
    // The three are timed in turn within a round, so that a slow spell of the machine affects both
    // sides of each ratio.
    times.reading.push(await timeOf(readPasses));
    times.few.push(await timeOf(() => shown(timesheet(few))));
    times.many.push(await timeOf(() => shown(timesheet(many))));
  }
  const held = (task: () => Promise<unknown>) => repeated(5, () => holdOf(task), least);
  // Has to come before the filling below, while the larger database holds only what fillSite and
  // fillWorkdays have stored.
  const movementsHold = await held(() => workbookOf(movements(many)));
  // Adds just what is missing to reach 1,000,000: with 600,000 records there, 400,000 more.
  await fillPassages(many, 1_000_000 - (await many.AccessGateWayEvent.table.count()));
  const trafficTime = await timeOf(() => traffic(many));
  return [
    {
      name: "a month of 1,000 people",
      value: median(times.few) / median(times.reading),
      limit: 3,
      unit: "times reading their passes",
    },
    {
      name: "a month of 10,000 people",
      value: median(times.many) / median(times.few),
      limit: 12,
      unit: "times that of 1,000",
    },
    ...[
      { name: "a timesheet", value: await held(() => shown(timesheet(few))) },
      { name: "its workbook", value: await held(() => workbookOf(timesheet(few))) },
      { name: "a workbook of 100,000 movements", value: movementsHold },
    ].map((figure) => ({ ...figure, limit: 50, unit: "ms without a pause" })),
    { name: "the traffic of 1,000,000 records", value: trafficTime / 1000, limit: 5, unit: "s" },
  ];
}
