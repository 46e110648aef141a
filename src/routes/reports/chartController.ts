/*
 * Answers the reports screen when it asks for charts. The first route tells which people and days
 * can be drawn, the other two draw one day of one person or the ranges of a department. Each
 * handler merges path and body, reads them through a table of fields that refuses bad values, and
 * passes the result to the core classes. `chartAnswer` then turns the outcome into a message key
 * with data. The tables stand below the routes that use them, which works because handlers run
 * only after the module has loaded.
 */
import { ChartParamsHandlerClass } from "../../core/report/chartParamsHandlerClass.ts";
import { CHARTS_GENERAL_MAP, CHARTS_TYPE_PARAMS_MAP } from "../../core/report/charts/chartsMap.ts";
import { ChartsStrategyClass } from "../../core/report/chartsStrategyClass.ts";
import type { MessageKey } from "../../core/systemLogMessage.ts";
import { models } from "../../models/index.ts";
import type { BasicResponse } from "../../utils/response.ts";
import { anything, given, ids, oneOf, optional, orElse, orNull, recordOf, whole } from "../frame/fields.ts";
import { type Answer, answerTo, route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { refusal } from "./answers.ts";
import { choice, isTrue, period } from "./choices.ts";

export type { ChartChoices } from "../../core/report/chartParamsHandlerClass.ts";
export type { DayChart, RangesChart } from "../../core/report/chartsStrategyClass.ts";

export const router = createRouter();

/**
 * One instance serves both drawing routes and all requests, whereas the handler of the first route
 * is made anew for each request.
 */
const charts = new ChartsStrategyClass(models);

/**
 * Has to stand above `dayChart` and `rangesChart`, which read it while the module loads. No
 * choice, such as "all" or an empty list, becomes null here, not undefined.
 */
const chosenIds = (sent: unknown) => choice(sent) ?? null;

const refused = refusal("ERROR_INVALID_PARAMETER", "Wrong incoming data");

/** Tells whose days can be drawn, and which. */
router.post(
  "/reports/charts/department/:idDepartment/from/:fromDate/to/:toDate",
  route("CHARTS", "PULL_PARAMS_FOR_CHART_BY_ENTITYS", "exceptions", async ({ params, body }) => {
    const type = CHARTS_TYPE_PARAMS_MAP.BY_ENTITYS_ONE_EMPLOYEE;
    // The loose comparison catches null and undefined. It comes first, or a missing type would be
    // answered as an unknown one.
    if (body.chartType == null) return refusal("DEFAULT_MESSAGE");
    if (body.chartType !== type) return refusal("DEFAULT_MESSAGE", "Instance handler class is invalid");
    // The body is spread last, so a field it shares with the path wins. The same values are then
    // read twice: through `returned` for what the screen gets back, and through `filter` for the
    // search.
    const sent = { ...params, ...body };
    const chartParams = { ...recordOf(sent, returned, refused), type };
    const choices = await new ChartParamsHandlerClass(models).make({
      ...recordOf(sent, filter, refused),
      chartParams,
    });
    return chartAnswer(choices, {
      OK: "CREATE_PARAMS_FOR_ENTITYS_CHART_OK",
      failed: "CREATE_PARAMS_FOR_ENTITYS_CHART_ERROR",
    });
  }),
);

/**
 * Without a usable department 0 is taken. The persons can be missing or null, but a list that is
 * sent has to consist of ids.
 */
const filter = {
  ...period,
  idDepartment: orElse(whole, 0),
  selectedPersons: optional(orNull(ids)),
  includeDelPersons: isTrue,
};

/** What the screen gets back as it was. */
const returned = {
  selectedCntrlrs: anything,
  selectedEntitys: anything,
  // Only null and undefined become false; other values go back as they came.
  zone: (sent: unknown) => sent ?? false,
  utcOffset: anything,
  calendar: choice,
};

/** Shows one day of one person, zone by zone. */
router.post(
  "/reports/chart/by/entitys/byEmployee/:sEmployee/byDate/:date",
  route("CHARTS", "CHART_BY_ENTITYS_EMPLOYEE", "exceptions", async ({ params, body }) => {
    // Here the path is spread last: a `date` or `sEmployee` in the body can't change whose day is
    // drawn.
    const prms = recordOf({ ...body, ...params }, dayChart, refused);
    const request = { type: CHARTS_GENERAL_MAP.BY_ENTITYS_ONE_EMPLOYEE, prms };
    return chartAnswer(await charts.build(request), {
      OK: "CHART_BY_ENTITYS_INFO_GET_OK",
      failed: "CHART_BY_ENTITYS_INFO_GET_ERROR",
    });
  }),
);

const dayChart = {
  date: whole,
  sEmployee: whole,
  zone: oneOf(true, false),
  selectedEntitys: chosenIds,
  selectedCntrlrs: chosenIds,
};

/** Shows when the members of a department came and left. */
router.post(
  "/reports/chart/ranges/department/:idDepartment/from/:fromDate/to/:toDate",
  route("CHARTS", "RANGES_CHART", "exceptions", async ({ params, body }) => {
    const noDepartment = refusal("DEFAULT_MESSAGE", "Department should be selected");
    // The result isn't needed, only the refusal. Checking the department first and alone gives its
    // absence a text of its own and an entry in the journal; the next line would refuse it with
    // the general message.
    recordOf(params, { idDepartment: given }, { ...noDepartment, journal: true });
    const { workZoneState, ...chosen } = recordOf({ ...params, ...body }, rangesChart, refused);
    const { selectedPersons, selectedEntitys, selectedCntrlrs, ...others } = chosen;
    // The chart knows the choices by other names than the screen does, so these four are renamed
    // and the others pass through unchanged.
    const prms = {
      ...others,
      workZoneFlag: workZoneState,
      sEmployee: selectedPersons,
      sEntitys: selectedEntitys,
      sControllers: selectedCntrlrs,
    };
    const request = { type: CHARTS_GENERAL_MAP.BY_EVENTS_RANGES_CHART, prms };
    return chartAnswer(await charts.build(request), {
      OK: "CHART_BY_RANGES_INFO_GET_OK",
      failed: "CHART_BY_RANGES_INFO_GET_ERROR",
    });
  }),
);

/**
 * Only the text "yes" counts; true or "true" means no, unlike in the first route.
 */
const isYes = (sent: unknown) => sent === "yes";

const rangesChart = {
  ...period,
  idDepartment: given,
  selectedPersons: chosenIds,
  selectedEntitys: chosenIds,
  selectedCntrlrs: chosenIds,
  workZoneState: isYes,
  includeDelPersons: isYes,
  calendar: choice,
  utcOffset: anything,
};

/** Where nothing was found the chart is empty. */
function chartAnswer(chart: BasicResponse, { OK, failed }: { OK: MessageKey; failed: MessageKey }): Answer {
  // Not found shares the key of success, since a chart without content is a valid answer. Outcomes
  // without an entry here get `failed`.
  const keys = { OK, ERROR_NOT_FOUND: OK, ERROR_INVALID_PARAMETER: "ERROR_INVALID_PARAMETER" } as const;
  // The data is set after the spread, so that the chart's own data goes out whatever the outcome
  // was.
  return { ...answerTo(chart, keys, failed), data: chart.data };
}
