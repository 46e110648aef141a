import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { ChangeEvents, names } from "./database/changeEvents.ts";
import { integer, primaryKey, type Row, reference, stamps, string } from "./database/columns.ts";
import {
  ExchangeableModel,
  errorFromModel,
  type Maybe,
  type UpdateResult,
  wrongIncomingData,
} from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable, type Where } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /** Whether the time in the zone is work: "yes", "no" or "department". */
  isWorkZone: string(),
  /** In a "schedule" rule, bit n stands for the zone's period at position n, by id. */
  activePeriodMask: integer(),
  /** "ever", "never", "schedule" or "department". */
  accessTypeSource: string(),
  employeeId: reference("Employees", { onDelete: "CASCADE" }),
  departmentId: reference("Departments", { onDelete: "CASCADE" }),
  /** Null for a rule that holds in every zone. */
  entityId: reference("Entities", { onDelete: "CASCADE" }),
  ...stamps,
};

type Columns = typeof columns;
export type ParameterRow = Row<Columns>;

type Owner = Partial<Pick<ParameterRow, "employeeId" | "departmentId">>;

/** A rule as the settings of its owner give it. Columns that are missing become empty. */
type Rule = Partial<Omit<ParameterRow, "id" | "createdAt" | "updatedAt">>;

/** The rules of an owner that are about to be replaced, by the kind of access that it gets. */
type ReplacedRules = Owner & { accessType: string };

/** What the editors of people and departments say of access to one zone, or to all. */
interface ZoneAccess {
  /** "yes", "no" or "department". */
  workZone: string;
  /** "ever", "never", "schedule" or "department". */
  access: string;
}

/** Where an owner's rules come from, and what they are. */
export type AccessSettings =
  | ({ accessType: "allow" } & ZoneAccess)
  | {
      accessType: "entity";
      objectsSettings: readonly (ZoneAccess & { id: number; activePeriod?: number | null })[];
    }
  | { accessType: "department" };

export type DepartmentAccess = Exclude<AccessSettings, { accessType: "department" }>;

/** What is left to people whose access came from a department that they have lost. */
export const noAccess: AccessSettings = { accessType: "allow", workZone: "no", access: "never" };

const EventsAlias = names("PARAMETER_UPDATE");

/** Access rules, each of one employee or one department. */
export class Parameter extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Parameters", columns);

  readonly EventsAlias = EventsAlias;
  readonly events = new ChangeEvents<keyof typeof EventsAlias>(this.models);

  /** An owner has one rule for a zone, and one for all zones. */
  changeAccess(parameter: Maybe<Rule>): Promise<BasicResponse<ParameterRow | UpdateResult>> {
    return attempt<ParameterRow | UpdateResult>(async () => {
      if (!parameter) return wrongIncomingData(parameter);
      const { entityId = null, employeeId = null, departmentId = null } = parameter;
      const { isWorkZone = null, activePeriodMask = null, accessTypeSource = null } = parameter;
      const place = { entityId, employeeId, departmentId };
      const access = { isWorkZone, activePeriodMask, accessTypeSource };
      return this.inTurn(Object.values(place).join(), async () => {
        const stored = await this.table.findOne(place);
        if (!stored) return ok("Create parameter done", await this.table.insert({ ...place, ...access }));
        const changed = await this.table.update(access, { id: stored.id });
        return changed
          ? ok("Update parameter done successfully", [changed])
          : failure("ERROR", "Update parameter done with errors", [changed]);
      });
    }, reduceModelResponse);
  }

  deleteParameters(parameter: Maybe<ReplacedRules>): Promise<BasicResponse<number>> {
    return attempt(async () => {
      const replaced = parameter && rulesReplacedBy(parameter);
      if (!replaced) return wrongIncomingData(parameter);
      const deleted = await this.table.delete(replaced);
      return deleted
        ? ok("Delete parameter done successfully", deleted)
        : failure("ERROR_NOT_FOUND", "Parameter not found.");
    }, errorFromModel);
  }

  /**
   * Gives people or a department the rules of their settings, all or none: a rule for one zone that is taken for a rule
   * for all of them would open every door. Zones that the settings don't name keep theirs. Whoever calls this tells the
   * listeners, in the same transaction.
   */
  replaceAccess(
    ...[owners, settings]:
      | [people: { employeeId: number | number[] }, AccessSettings]
      | [department: { departmentId: number }, DepartmentAccess]
  ): Promise<BasicResponse<undefined>> {
    const { Department, Employee, connection } = this.models;
    const places: { employeeId: number | null; departmentId: number | null }[] =
      "employeeId" in owners
        ? [owners.employeeId].flat().map((employeeId) => ({ employeeId, departmentId: null }))
        : [{ ...owners, employeeId: null }];
    const owned = { employeeId: null, departmentId: null, ...owners };
    return connection.save(async () => {
      const source = { accessTypeSource: settings.accessType };
      const changed =
        "employeeId" in owners
          ? await Employee.table.update(source, { id: owners.employeeId })
          : await Department.table.update(source, { id: owners.departmentId });
      if (changed < places.length) return failure("ERROR_NOT_FOUND", "The owner of the rules is not found.");
      const rulesIn = (entityId: number | null, access: ZoneAccess) =>
        places.map((place) => ({ ...place, entityId, ...ruleOf(access) }));
      if (settings.accessType === "entity") {
        const zones = new Map(settings.objectsSettings.map((zone) => [zone.id, zone]));
        await this.table.delete({ ...owned, entityId: [...zones.keys()] });
        await this.table.delete({ ...owned, entityId: null });
        await this.table.insertAll([...zones].flatMap(([entityId, access]) => rulesIn(entityId, access)));
      } else {
        await this.table.delete(owned);
        if (settings.accessType === "allow") await this.table.insertAll(rulesIn(null, settings));
      }
      return ok("Replace access done successfully");
    }, reduceModelResponse);
  }

  /** Tells the listeners that the rules of one owner are new. */
  eventUpdate(parameter: Maybe<Owner>): Promise<BasicResponse<Required<Owner>>> {
    return attempt(async () => {
      const { employeeId = null, departmentId = null } = parameter ?? {};
      if (!employeeId && !departmentId) return wrongIncomingData(parameter);
      const owner = { ...parameter, employeeId, departmentId };
      return this.events.tell("PARAMETER_UPDATE", ok("Event PARAMETER_UPDATE sent successfully.", owner));
    }, reduceModelResponse);
  }

  getByEmployee(employeeId: Maybe<number>): Promise<BasicResponse<ParameterRow[]>> {
    return attempt(async () => {
      if (employeeId == null) return wrongIncomingData(employeeId);
      const parameters = await this.table.find({ where: { employeeId } });
      if (parameters.length === 0) return failure("ERROR_NOT_FOUND", "Parameter not found.");
      return ok("Parametrs get successfully", parameters);
    }, errorFromModel);
  }
}

function ruleOf({ workZone, access, activePeriod = null }: ZoneAccess & { activePeriod?: number | null }) {
  return { isWorkZone: workZone, accessTypeSource: access, activePeriodMask: activePeriod };
}

/** No condition when the owner that the kind of access needs is missing: by half of one, others would lose their rules. */
function rulesReplacedBy({
  accessType,
  employeeId = null,
  departmentId = null,
}: ReplacedRules): Where<Columns> | undefined {
  if (employeeId === null && (departmentId === null || accessType === "department")) return undefined;
  if (accessType === "entity") return { entityId: null, employeeId, departmentId };
  if (accessType === "allow") return employeeId === null ? { departmentId } : { employeeId };
  return accessType === "department" ? { employeeId } : undefined;
}
