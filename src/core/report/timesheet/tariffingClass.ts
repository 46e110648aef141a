/*
 * Puts pay on finished work. A pricing function is chosen once from the rate flag and then applied
 * to each person's work, and the results go into a new map under the same ids. An unusable general
 * rate or an unknown flag ends the whole run, while an unusable personal rate is logged and costs
 * only that person the pay.
 */
import { attempt, type BasicResponse, failure, ok } from "../../../utils/response.ts";
import { unhurried } from "../../../utils/unhurried.ts";
import { ModuleLog } from "../../moduleLog.ts";
import { RATE_TYPE } from "../generalType.ts";
import { payByHour, payByZone, preparedRate } from "./pay.ts";
import type { Work } from "./shifts.ts";

interface Rates {
  rateFlag: number;
  /** The rate as it was entered. */
  generalRate?: number | string;
  /** The rates stand under the ids of the employees. */
  personalRates: ReadonlyMap<number, number | null>;
  zoneRates: ReadonlyMap<number, number | null>;
}

/** Answers the work with its pay, or with none where there is no rate: nobody is paid by another's. */
type Price = (work: Work, employeeId: number) => Work;

/** Puts a price on the work of each person. */
export class TariffingClass {
  private readonly log = new ModuleLog("TARIFFING_CLASS");

  async make(works: ReadonlyMap<number, Work>, rates: Rates): Promise<BasicResponse<Map<number, Work>>> {
    const made = await attempt(async () => {
      // Chosen before the loop, so a general rate that can't be used stops the run before anybody
      // is priced.
      const price = this.pricing(rates);
      const paid = new Map<number, Work>();
      // Work without days skips the price, so no refusal is logged for the personal rate of
      // somebody who was absent.
      for await (const [employeeId, work] of unhurried(works))
        paid.set(employeeId, work.days.size > 0 ? price(work, employeeId) : work);
      return ok("Rate calculation done successfully", paid);
    });
    this.log.partOutcome("MAKE", made, "report");
    return made;
  }

  private pricing({ rateFlag, generalRate, personalRates, zoneRates }: Rates): Price {
    if (rateFlag === RATE_TYPE.GENERAL) {
      const rate = preparedRate(generalRate);
      if (rate === undefined || generalRate === undefined)
        throw failure("ERROR_INVALID_PARAMETER", "Invalid rate value");
      return (work) => payByHour(work, rate, generalRate);
    }
    if (rateFlag === RATE_TYPE.PERSONAL)
      return (work, id) => this.payPersonally(work, id, personalRates.get(id));
    if (rateFlag === RATE_TYPE.ENTITYS) {
      // Unusable zone rates are reported once here, not once per person. They stay in the map that
      // payByZone gets.
      for (const [id, rate] of zoneRates)
        if (preparedRate(rate) === undefined)
          this.log.console(
            "ENTITY_RATE_PRAPERATION",
            "ENTITY_RATE_PRAPERATION_WARN",
            `   MESSAGE:  ENTITY ID: [${id}] CURRENT RATE: [${rate}]`,
          );
      return (work) => payByZone(work, zoneRates);
    }
    // RATE_TYPE.DISACTIVE has no branch here, so callers must keep it out, as TimesheetClass does
    // by returning the works unpaid.
    throw new Error(`There is no rate of the kind ${rateFlag}`);
  }

  private payPersonally(work: Work, employeeId: number, personalRate: number | null | undefined): Work {
    const rate = preparedRate(personalRate);
    if (rate !== undefined) return payByHour(work, rate, personalRate ?? 0);
    const refusal = failure("ERROR_INVALID_PARAMETER", `Invalid rate for employee [${employeeId}]`);
    this.log.outcome("CALC_ALL_DAYS_PERSONAL", refusal);
    return work;
  }
}
