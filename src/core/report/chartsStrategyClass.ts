/*
 * Chooses a chart class by the type of the request, gives it the shared models and hands back its
 * promise as it is, so a chart's own response or failure reaches the caller unchanged. The chart
 * types are exported again, so callers can take them from here.
 */
import type { Models } from "../../models/registry.ts";
import type { BasicResponse } from "../../utils/response.ts";
import { ChartsByEntitysByDayClass, type DayChartParams } from "./charts/chartByEntitysByDay.ts";
import { ChartsByEventsRangesClass, type RangesChartParams } from "./charts/chartByEventsRanges.ts";
import { CHARTS_GENERAL_MAP } from "./charts/chartsMap.ts";

export type { DayChart } from "./charts/chartByEntitysByDay.ts";
export type { RangesChart } from "./charts/chartByEventsRanges.ts";

/**
 * The type fixes which params go with it, so the switch in build can pass prms on without a cast.
 */
type ChartRequest =
  | { type: typeof CHARTS_GENERAL_MAP.BY_ENTITYS_ONE_EMPLOYEE; prms: DayChartParams }
  | { type: typeof CHARTS_GENERAL_MAP.BY_EVENTS_RANGES_CHART; prms: RangesChartParams };

/** Makes the chart that is asked for. */
export class ChartsStrategyClass {
  constructor(private readonly models: Models) {}

  build({ type, prms }: ChartRequest): Promise<BasicResponse> {
    switch (type) {
      case CHARTS_GENERAL_MAP.BY_ENTITYS_ONE_EMPLOYEE:
        return new ChartsByEntitysByDayClass(this.models).make(prms);
      case CHARTS_GENERAL_MAP.BY_EVENTS_RANGES_CHART:
        return new ChartsByEventsRangesClass(this.models).make(prms);
    }
  }
}
