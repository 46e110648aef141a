/*
 * Makes a user's choices into a query for the events journal, without reading the journal itself.
 * The people are looked up first, since the query knows them only by their ids; the other choices
 * become its conditions. The outcome is logged before it is answered.
 */
import type { JournalQuery } from "../../models/accessGateWay.ts";
import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, ok } from "../../utils/response.ts";
import { ModuleLog } from "../moduleLog.ts";
import type { Period } from "./calendar.ts";

export interface MovementParams extends Period, Pick<JournalQuery, "offset" | "limit" | "order"> {
  /** Without one the report is about everybody. */
  departmentId?: number;
  includeSubDepartments?: boolean;
  selectedPersons?: number[];
  selectedEventsTypes?: number[];
}

const log = new ModuleLog("MOVEMENT_CLASS");

/** Finds out which records of the events journal a report is about. */
export class MovementClass {
  constructor(private readonly models: Models) {}

  async make(params: MovementParams): Promise<BasicResponse<JournalQuery>> {
    const made = await attempt(async () => {
      // These three serve only the search for people. Taken out here, they don't slip into the
      // conditions with the rest of the choices.
      const { departmentId, includeSubDepartments, selectedPersons, ...choices } = params;
      const people = await this.models.DepartmentsHasEmployee.pullEmployees({
        DepartmentId: departmentId,
        includeSubDepartments,
        sEmployeesId: selectedPersons,
      });
      // Without an order the newest records come first. If the search answers no list,
      // selectedPersons stays undefined, which is not the same as an empty list of people.
      const { offset, limit, order = [["time", "desc"]], ...where } = choices;
      const query = { offset, limit, order, where: { ...where, selectedPersons: people?.map(Number) } };
      return ok("Pull data done successfully", query);
    });
    log.outcome("MAKE", made, "report");
    return made;
  }
}
