/*
 * Turns stored passage records into the rows of the events journal. For each block of records, the
 * people, departments, controllers, pass points and zones are read in bulk into maps, and the rows
 * are then put together without further queries. A record names one zone; the other side comes
 * from its partner record, sought by a key of pass point, employee, controller, direction and
 * shifted time. Names of people and places that can't be found become empty strings, so the row
 * still appears.
 */
import { EventSource, EventSourceNum, EventType, EventTypeColor } from "../../core/vantel_event_info.ts";
import { Log } from "../../utils/logger.ts";
import type { AccessGateWayEventRow } from "../accessGateWay.ts";
import type { ControllerRow } from "../controller.ts";
import type { EmployeeRow } from "../employee/columns.ts";
import type { PassPointRow } from "../passPoints.ts";
import type { Models } from "../registry.ts";

/** A passage between two zones is stored as two records: the zone left and, so much later, the zone entered. */
export const PAIR_TIME_OFFSET_MS = 100;

export interface AccessJournalRow {
  id: number;
  number: number;
  direction: "INSIDE" | "OUTSIDE" | undefined;
  type: string | undefined;
  typeColor: string;
  time: number | null;
  entityName: string;
  /** The name of the pass point, the zone that was entered and the zone that was left. */
  passPoint: { name: string; entityInsideName: string; entityOutsideName: string };
  employeeFullName: string;
  employeeShortName: string;
  department: string;
  controller: Partial<Pick<ControllerRow, "id" | "name" | "type" | "serial" | "desc">>;
  employeeInfo: Partial<Pick<EmployeeRow, "description" | "comment" | "personalNumber">>;
}

/**
 * What keyOf compares, and the zone. Candidates read with few columns and full records can thus go
 * through the same functions.
 */
type Passage = Pick<
  AccessGateWayEventRow,
  "passPointId" | "employeeId" | "cntrlId" | "direction" | "time" | "entityId"
>;

const log = new Log("AccessGateWayEvent", process.env.MODELS_LOG_LEVEL);

/** Records whose names are read at once. */
const BLOCK = 500;

/** The records as the events journal shows them, with the names of everything that they refer to. */
export async function journalRows(
  models: Models,
  records: AccessGateWayEventRow[],
): Promise<AccessJournalRow[]> {
  const rows: AccessJournalRow[] = [];
  // Blocks run one after another, which keeps the rows in the order of the records: 1200 records
  // make blocks of 500, 500 and 200.
  for (let start = 0; start < records.length; start += BLOCK)
    rows.push(...(await blockOfRows(models, records.slice(start, start + BLOCK))));
  return rows;
}

async function blockOfRows(models: Models, records: AccessGateWayEventRow[]): Promise<AccessJournalRow[]> {
  const employees = await models.Employee.table.byId(records.map(({ employeeId }) => employeeId));
  const departments = await firstDepartments(models, [...employees.values()]);
  const controllers = await models.Controller.table.byId(records.map(({ cntrlId }) => cntrlId));
  const passPoints = await models.PassPoint.table.byId(records.map(({ passPointId }) => passPointId));
  // If this search fails, the journal is still shown: with an empty map, sideName falls back to
  // the side's title or to the zone that the point has now.
  const partners = await partnersOf(models, records).catch((error) => {
    log.error("The journal lacks the other zones of the passages:", error);
    return new Map<string, number | null>();
  });
  const points = [...passPoints.values()];
  // Read after the partners, since their zones need names too, as do both sides of the pass points
  // for the fallback.
  const zones = await models.Entity.table.byId(
    [
      ...records.map(({ entityId }) => entityId),
      ...partners.values(),
      ...points.flatMap(({ insideEntityId, outsideEntitysId }) => [insideEntityId, outsideEntitysId]),
    ],
    ["name"],
  );
  const zoneName = (id: number | null | undefined) => zones.get(id ?? null)?.name ?? "";

  /** A side's own title stands in place of its zone, but not of a zone to which the point led in former times. */
  const sideName = (recorded: number | null | undefined, zoneId?: number | null, title?: string | null) => {
    // With the point's zone 7 titled Yard, a record of zone 7 shows Yard and one of a named zone 5
    // shows that name. Without a recorded zone it is Yard again or, if there is no title, the name
    // of zone 7.
    const zone = zoneName(recorded);
    return ((!zone || recorded === zoneId) && title) || zone || zoneName(zoneId);
  };

  const passPointOf = (record: AccessGateWayEventRow, point?: PassPointRow) => {
    // Undefined where no partner was found, and null where the partner has no zone; sideName
    // treats both alike.
    const partner = partners.get(keyOf(partnerOf(record)));
    const own = sideName(
      record.entityId,
      point?.insideEntityId,
      point?.isActiveInsTitle ? point.insZoneTitle : null,
    );
    const other = sideName(
      partner,
      point?.outsideEntitysId,
      point?.isActiveOutTitle ? point.outZoneTitle : null,
    );
    // An exit shows the record's own zone as left and the partner's as entered; an entry, the
    // other way round.
    const [entered, left] = isEntry(record) ? [own, other] : [other, own];
    return { name: point?.name ?? "", entityInsideName: entered, entityOutsideName: left };
  };

  return records.map((record) => {
    const employee = employees.get(record.employeeId);
    const controller = controllers.get(record.cntrlId);
    const type = EventType.getNameByCode(record.type);
    return {
      id: record.id,
      number: record.number,
      direction: EventSourceNum[record.direction as keyof typeof EventSourceNum],
      type,
      typeColor: EventTypeColor.getColorByType(type),
      time: record.time,
      entityName: zoneName(record.entityId),
      passPoint: passPointOf(record, passPoints.get(record.passPointId)),
      employeeFullName: employee?.fullName ?? "",
      employeeShortName: employee?.shortName ?? "",
      department: departments.get(record.employeeId ?? 0) ?? "",
      controller: controller
        ? {
            id: controller.id,
            name: controller.name ?? "",
            type: controller.type,
            serial: controller.serial,
            desc: controller.desc,
          }
        : {},
      employeeInfo: employee
        ? {
            description: employee.description,
            comment: employee.comment,
            personalNumber: employee.personalNumber,
          }
        : {},
    };
  });
}

/** The name of each employee's first department. */
async function firstDepartments(
  { DepartmentsHasEmployee, Department }: Models,
  employees: { id: number }[],
): Promise<Map<number, string | undefined>> {
  const membershipsOf = await DepartmentsHasEmployee.table.referring("employeeId", employees);
  // Null keeps the place of an employee without departments, as the names are paired with the
  // employees by position below.
  const first = employees.map((employee) => membershipsOf(employee)[0]?.departmentsId ?? null);
  const departments = await Department.table.byId(first, ["name"]);
  return new Map(employees.map(({ id }, position) => [id, departments.get(first[position] ?? null)?.name]));
}

/** The zones on the other sides of the passages, by the keys of their records. */
async function partnersOf(models: Models, records: Passage[]): Promise<Map<string, number | null>> {
  const wanted = records.filter(({ passPointId }) => passPointId !== null).map(partnerOf);
  const keys = new Set(wanted.map(keyOf));
  const candidates = await models.AccessGateWayEvent.table.find({
    columns: ["passPointId", "employeeId", "cntrlId", "direction", "time", "entityId"],
    // With a condition for the pass points, too, the database would look for each of them at each time.
    where: { time: [...new Set(wanted.map(({ time }) => time))] as number[] },
  });
  // The times alone also bring in passages of other people and doors; the full key sorts them out.
  const partners = candidates.filter((candidate) => keys.has(keyOf(candidate)));
  return new Map(partners.map((partner) => [keyOf(partner), partner.entityId]));
}

/**
 * Gives the record expected on the other side: for an entry at 5100 an exit at 5000, and the
 * reverse. A time of null counts as 0. The entityId is still that of the given record, so the
 * partner's zone must come from the record found.
 */
function partnerOf(record: Passage): Passage {
  const isEntered = isEntry(record);
  const { EVENT_SOURCE_INSIDE, EVENT_SOURCE_OUTSIDE } = EventSource;
  return {
    ...record,
    direction: isEntered ? EVENT_SOURCE_OUTSIDE : EVENT_SOURCE_INSIDE,
    time: (record.time ?? 0) + (isEntered ? -PAIR_TIME_OFFSET_MS : PAIR_TIME_OFFSET_MS),
  };
}

function isEntry({ direction }: Passage): boolean {
  return direction === EventSource.EVENT_SOURCE_INSIDE;
}

/**
 * Computed and stored records match only if both are keyed here. Null becomes an empty part: pass
 * point 3, no employee, controller 4, direction 1 and time 5000 give "3,,4,1,5000". The zone is
 * left out, being what is sought.
 */
function keyOf({ passPointId, employeeId, cntrlId, direction, time }: Passage): string {
  return [passPointId, employeeId, cntrlId, direction, time].join();
}
