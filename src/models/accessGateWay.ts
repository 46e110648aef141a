import { Op } from "sequelize";
import { EventType } from "../core/vantel_event_info.ts";
import { Log } from "../utils/logger.ts";
import { wholeNumber } from "../utils/numbers.ts";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { type AccessJournalRow, journalRows } from "./accessGateWay/journalRows.ts";
import { lastAdmissions } from "./accessGateWay/lastAdmissions.ts";
import { type PassagesReport, zonePassages } from "./accessGateWay/passagesReport.ts";
import {
  bigint,
  boolean,
  integer,
  type NewRow,
  primaryKey,
  type Row,
  reference,
  stamps,
} from "./database/columns.ts";
import { ExchangeableModel, errorFromModel, type Maybe, wrongIncomingData } from "./database/model.ts";
import { allowedOrder } from "./database/order.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { rotateEvents } from "./database/rotation.ts";
import { subtreeIds } from "./database/subtree.ts";
import { defineTable, type PageQuery, type Where } from "./database/table.ts";
import type { DepartmentRow } from "./departments.ts";
import type { EmployeeRow } from "./employee.ts";
import type { EntityRow } from "./entity.ts";

const columns = {
  id: primaryKey(),
  /** The card read as one hexadecimal number, 0 for none. */
  number: bigint({ required: true }),
  /** 0 says that the zone was entered, and 1 that it was left. */
  direction: integer({ required: true }),
  /** A number of `EventType`. */
  type: integer({ required: true }),
  /** The site's wall clock, written as if it were UTC. */
  time: bigint(),
  /** When we heard of it or, if that was late, the same time as an instant. Records of older versions have none. */
  instant: bigint(),
  /** When it was recorded, its holder had been seen elsewhere since: it doesn't tell where he is. */
  hasGoneOn: boolean({ required: true, default: false }),
  /** Of the two records of a passage between two zones, the journal shows one. */
  displayFlag: boolean({ required: true, default: true }),
  cntrlId: reference("Controllers"),
  employeeId: reference("Employees"),
  passPointId: reference("PassPoints"),
  entityId: reference("Entities"),
  identId: reference("Identifiers"),
  utcTimeZoneId: reference("utcTimeZones"),
  ...stamps,
};

export { type AccessJournalRow, PAIR_TIME_OFFSET_MS } from "./accessGateWay/journalRows.ts";
export type { PassagesReport } from "./accessGateWay/passagesReport.ts";

type Columns = typeof columns;
export type AccessGateWayEventRow = Row<Columns>;

/** What the events journal can be narrowed down to. */
interface JournalFilter {
  /** Alone it asks for later records, and with `toDate` for those between the two, both included. */
  fromDate?: Maybe<number>;
  toDate?: Maybe<number>;
  selectedPersons?: Maybe<number[]>;
  selectedEventsTypes?: Maybe<number[]>;
  sEntitys?: Maybe<number[]>;
  sControllers?: Maybe<number[]>;
}

export interface JournalQuery extends Omit<PageQuery, "whereLike"> {
  where?: Maybe<JournalFilter>;
  /** The caller's own figure, which goes back to it. */
  recordsTotal?: unknown;
}

interface PassagesFilter {
  fromDate?: Maybe<number>;
  toDate?: Maybe<number>;
  selectedPersons?: Maybe<number[]>;
  selectedZones?: Maybe<number[]>;
  /** Whether the passages count that the door's sensor confirmed, and not the doors unlocked. */
  confirmedPassages?: Maybe<boolean>;
}

interface HistoryRecord extends AccessGateWayEventRow {
  entity?: EntityRow;
  employee?: EmployeeRow;
  departments?: DepartmentRow[];
}

const LONGEST_HISTORY = 100;

const log = new Log("AccessGateWayEvent", process.env.MODELS_LOG_LEVEL);

/** Who passed which door: one record for each zone that was entered or left. */
export class AccessGateWayEvent extends ExchangeableModel<Columns> {
  static readonly definition = defineTable(
    "AccessGateWayEvents",
    columns,
    { name: "AccessGateWayEvent_time_displayFlag", fields: ["time", "displayFlag"] },
    ["cntrlId", "time"],
    ["employeeId", "time"],
    ["employeeId", "type", "id"],
    ["passPointId", "time"],
    ["entityId", "time"],
  );

  push(record: Maybe<NewRow<Columns>>): Promise<BasicResponse<AccessGateWayEventRow>> {
    return attempt(async () => {
      if (!record) return wrongIncomingData(record);
      return ok("Push new access event to db.", await this.table.insert(this.table.ownFields(record)));
    }, reduceModelResponse);
  }

  /** The newest records that the journal shows, at most 100. */
  history(offset?: unknown, limit?: unknown): Promise<BasicResponse<HistoryRecord[]>> {
    return attempt(async () => {
      const asked = wholeNumber(limit) ?? LONGEST_HISTORY;
      const records = await this.table.find({
        where: { displayFlag: true, time: { [Op.ne]: null } },
        order: [["time", "DESC"]],
        limit: asked < 1 ? LONGEST_HISTORY : Math.min(asked, LONGEST_HISTORY),
        offset: Math.max(wholeNumber(offset) ?? 0, 0),
      });
      return ok(pulled, await this.withPeople(records));
    });
  }

  /** Where each employee is: they were let in there last. */
  getLastEventByWorker(employeeIds: number[]): Promise<BasicResponse<AccessGateWayEventRow[]>> {
    return attempt(async () => {
      const last = await lastAdmissions(this.table.connection);
      const ids = employeeIds.flatMap((id) => last.get(id) ?? []);
      if (ids.length === 0) return failure("ERROR_NOT_FOUND", pulled, {});
      return ok(pulled, await this.table.find({ where: { id: ids } }));
    });
  }

  /** The newest record of a controller is the one stored last, whatever its time: clocks are set back, and a journal can be read again from long ago. */
  getLastEventByController(controllerId: number): Promise<BasicResponse<AccessGateWayEventRow>> {
    return attempt(async () => {
      const [group] = await this.table.groups(["cntrlId"], { cntrlId: controllerId });
      const newest = await this.table.findById(group?.lastId);
      return newest ? ok(pulled, newest) : failure("ERROR_NOT_FOUND", pulled, {});
    });
  }

  /** What a controller has told of a period, and what controllers have that were deleted since. */
  ofDoor(controllerId: number, from: number, to: number) {
    return this.table.find({
      columns: ["direction", "displayFlag", "number", "time", "type"],
      where: { cntrlId: { [Op.or]: [controllerId, null] }, time: { [Op.between]: [from, to] } },
    });
  }

  /** What other controllers have told of some seconds. */
  async ofOtherDoors(controllerId: number, seconds: readonly number[]) {
    if (seconds.length === 0) return [];
    const inThem = seconds.map((from) => ({ time: { [Op.between]: [from, from + 999] } }));
    // Without the period that they are in, SQLite would read all records there are.
    const time = { [Op.between]: [Math.min(...seconds), Math.max(...seconds) + 999] };
    return this.table.find({
      columns: ["number", "time", "type"],
      where: { cntrlId: { [Op.ne]: controllerId }, time, [Op.or]: inThem },
    });
  }

  /** The records of a period, in which both ends are included. An empty list filters nothing. */
  getEventByWorker(
    from: number,
    to: number,
    employeeIds?: Maybe<number[]>,
    direction?: Maybe<"ASC" | "DESC">,
    entityIds?: Maybe<number[]>,
    controllerIds?: Maybe<number[]>,
  ): Promise<BasicResponse<{ qtyAllEvent: number; result: AccessGateWayEventRow[] }>> {
    return attempt(async () => {
      const result = await this.table.find({
        where: {
          time: { [Op.between]: [from, to] },
          ...(employeeIds?.length && { employeeId: employeeIds }),
          ...(entityIds?.length && { entityId: entityIds }),
          ...(controllerIds?.length && { cntrlId: controllerIds }),
        },
        order: [["time", direction ?? "ASC"]],
      });
      if (result.length === 0) return failure("ERROR_NOT_FOUND", "Pull last evenet list", {});
      return ok("Pull last evenet list", { qtyAllEvent: result.length, result });
    });
  }

  /** The records that the filter leaves, the oldest first, in blocks: those of a year would fill the memory. */
  reported(filter: JournalFilter) {
    const columns = ["employeeId", "type", "time", "direction", "entityId"] as const;
    return this.table.sortedBlocks({ columns, where: filtered(filter), order: [["time", "ASC"]] });
  }

  /** Whether the filter leaves any record. */
  isAnyReported(filter: JournalFilter): Promise<BasicResponse<boolean>> {
    return attempt(async () => {
      const [first] = await this.table.find({
        columns: ["id"],
        where: filtered(filter),
        // Other orders would read all records of the period, or all there are, to find none of these people.
        order: [
          ["employeeId", "ASC"],
          ["time", "ASC"],
        ],
        limit: 1,
      });
      return ok("Looked for a record", first !== undefined);
    });
  }

  /** One page of the events journal or, without a limit, all of it. */
  events(query: JournalQuery, displayFlag?: Maybe<boolean>, employeeId?: Maybe<number>) {
    return attempt(async () => {
      const { order, limit, offset } = query;
      if (!order) return wrongIncomingData(query, displayFlag, employeeId);
      const where = {
        ...(displayFlag != null && { displayFlag }),
        ...(employeeId != null && { employeeId }),
        ...filtered(query.where ?? {}),
      };
      const records = await this.table.find({
        where,
        order: allowedOrder(order, this.sortable),
        limit: limit ?? undefined,
        offset: offset ?? undefined,
      });
      if (records.length === 0) return failure("ERROR_NOT_FOUND", "Controllers does not have any events", []);
      return ok("Controllers events get ok", {
        recordsFiltered: await this.table.count(where),
        recordsTotal: Number.parseInt(String(query.recordsTotal), 10) || 0,
        data: await journalRows(this.models, records),
      });
    });
  }

  /** All of the events journal that the filter leaves, the newest first. It is read as it is taken. */
  async *journal(filter: JournalFilter): AsyncGenerator<AccessJournalRow> {
    const where = { displayFlag: true, ...filtered(filter) };
    for await (const records of this.table.sortedBlocks({ where, order: [["time", "DESC"]] }))
      yield* await journalRows(this.models, records);
  }

  eventsCount(): Promise<BasicResponse<{ recordsTotal: number; data: null }>> {
    return attempt(async () => {
      return ok("Controllers events get ok", { recordsTotal: await this.table.count(), data: null });
    });
  }

  /** How often each zone was entered and left, and through which pass points. */
  passagesReport(query: Maybe<{ where?: Maybe<PassagesFilter> }>): Promise<BasicResponse<PassagesReport>> {
    return attempt(async () => {
      const { fromDate, toDate, selectedPersons, selectedZones, confirmedPassages } = query?.where ?? {};
      if (fromDate == null) return wrongIncomingData(query);
      const { Entity, PassPoint, Controller } = this.models;
      const zones = await Entity.table.findAll(undefined, { columns: ["name", "parentId"] });
      const groups = await this.table.groups(["entityId", "passPointId", "cntrlId", "direction"], {
        type: confirmedPassages ? EventType.EVENT_ENTER_SUCCESS : EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED,
        // Asked for cards above 0, SQLite would read all records by their cards instead of those of the period.
        identId: { [Op.ne]: 0 },
        ...filtered({ fromDate, toDate, selectedPersons }),
        ...(selectedZones && { entityId: subtreeIds(zones, selectedZones.map(Number)) }),
      });
      const passPoints = await PassPoint.table.byId(groups.map(({ passPointId }) => passPointId));
      const controllers = await Controller.table.byId([
        ...groups.map(({ cntrlId }) => cntrlId),
        ...Array.from(passPoints.values(), ({ controllerId }) => controllerId),
      ]);
      return ok("Passages report get ok", zonePassages(groups, { zones, passPoints, controllers }));
    });
  }

  /** How often something happened in each zone during a period, in which both ends are included. */
  countByZone(from: number, to: number, types: readonly number[]) {
    return attempt(async () => {
      const where = { time: { [Op.between]: [from, to] }, type: [...types] };
      return ok("Zones are counted", await this.table.groups(["entityId", "type", "direction"], where));
    });
  }

  /** Removes records that a controller with a wrong clock dated into the future. */
  async deleteWrongTimeEvents(deadline: number): Promise<BasicResponse<never> | undefined> {
    try {
      const where = { time: { [Op.gte]: wholeNumber(deadline) ?? null } } as Where<Columns>;
      await this.table.deleteFirst(await this.table.count(where), where);
    } catch (error) {
      return errorFromModel(error);
    }
  }

  /**
   * The records of a controller or a pass point that is about to be deleted stay, and go to its successor if it has one.
   * In one statement a million would block the doors.
   */
  async handOver(
    reference: "cntrlId" | "passPointId",
    id: number,
    successorId: number | null = null,
  ): Promise<void> {
    const values = { [reference]: successorId };
    for await (const records of this.table.blocks({ [reference]: id }, { columns: ["id"] }))
      await this.table.update(values, { id: records.map((row) => row.id) }, { silent: true });
  }

  deleteForRotation(): Promise<BasicResponse<number | undefined>> {
    return this.inTurn("rotation", () => rotateEvents(this.table, "rotation_pass_size", log));
  }

  private get sortable() {
    const { table } = this;
    return {
      time: "time",
      direction: "direction",
      number: "number",
      type: "type",
      "Controller.name": table.reached("cntrlId", "name"),
      "Employee.fullName": table.reached("employeeId", "fullName"),
      "Department.name": table.reached(
        "employeeId",
        "DepartmentsHasEmployees.employeeId",
        "departmentsId",
        "name",
      ),
      "Entity.name": table.reached("entityId", "name"),
      "PassPoint.EntityOutside.name": table.reached("passPointId", "outsideEntitysId", "name"),
      "PassPoint.EntityInside.name": table.reached("passPointId", "insideEntityId", "name"),
    } as const;
  }

  private async withPeople(records: AccessGateWayEventRow[]): Promise<HistoryRecord[]> {
    const { Entity, Employee, DepartmentsHasEmployee, Department } = this.models;
    const zones = await Entity.table.byId(records.map(({ entityId }) => entityId));
    const employees = await Employee.table.byId(records.map(({ employeeId }) => employeeId));
    const membershipsOf = await DepartmentsHasEmployee.table.referring("employeeId", [...employees.values()]);
    const memberships = [...employees.values()].flatMap(membershipsOf);
    const departments = await Department.table.byId(memberships.map(({ departmentsId }) => departmentsId));
    return records.map((record) => {
      const entity = zones.get(record.entityId);
      const employee = employees.get(record.employeeId);
      return {
        ...record,
        ...(entity && { entity }),
        ...(employee && {
          employee,
          departments: membershipsOf(employee).flatMap((own) => departments.get(own.departmentsId) ?? []),
        }),
      };
    });
  }
}

const pulled = "Pull last evenet by workers list";

function filtered(filter: JournalFilter): Where<Columns> & object {
  const { fromDate, toDate, selectedPersons, selectedEventsTypes, sEntitys, sControllers } = filter;
  return {
    ...(fromDate != null && {
      time: toDate == null ? { [Op.gt]: fromDate } : { [Op.between]: [fromDate, toDate] },
    }),
    ...(selectedPersons && { employeeId: selectedPersons }),
    ...(selectedEventsTypes && { type: selectedEventsTypes }),
    ...(sEntitys?.length && { entityId: sEntitys }),
    ...(sControllers?.length && { cntrlId: sControllers }),
  };
}
