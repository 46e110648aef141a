import type { NewEmployee } from "../models/employee.ts";
import type { Models } from "../models/registry.ts";
import { nameKey } from "../utils/namesakes.ts";
import { failure, isOk, ok, unwrap } from "../utils/response.ts";
import { unhurried } from "../utils/unhurried.ts";
import { besideNoLoad } from "./databaseLoad.ts";
import { connectWorkerToDepartment } from "./employeesClass.ts";
import { labelled, type Outcome } from "./outcome.ts";
import { type FileFault, textOfFault } from "./personnel/fileFault.ts";
import { ImportLog } from "./personnel/importLog.ts";
import { ImportReport, type LeftOut } from "./personnel/importReport.ts";
import { attachIdentifiersToWorker } from "./personnel/newCards.ts";
import { departmentOf } from "./personnel/newDepartment.ts";
import type { FileKind } from "./personnel/readers.ts";
import { readFile } from "./personnel/readFile.ts";
import type { FileRecord, NewDepartment, WorkerRecord } from "./personnel/workerRecord.ts";

export type { FileFault } from "./personnel/fileFault.ts";
export type { ImportReport } from "./personnel/importReport.ts";
export type { FileKind } from "./personnel/readers.ts";

/** Files could name any other, which the next change of the photo would delete. */
const photo = /^\.\/uploads\/employees-avatar\/(?!\.+$)[^/\\]+$/;

/** Files of these kinds have short names, which tell namesakes apart. */
const withShortNames: readonly FileKind[] = ["json", "xml"];

/** A file of people that somebody sends. The system journal tells of it under the `subModule`. */
interface SentFile {
  kind: FileKind;
  path: string;
  subModule: string;
  login: string;
}

/**
 * Begins to add the people of a file, and answers a report that is complete when everybody is there. The system journal tells
 * how it ends, too.
 */
export async function importPersonnel(
  models: Models,
  { kind, path, subModule, login }: SentFile,
): Promise<Outcome & { data?: Promise<ImportReport> | FileFault }> {
  const records: FileRecord[] | FileFault | undefined = await readFile(kind, path);
  if (!records) return { key: "IMPORT_DATA_ERROR_INVALID_DATA" };
  if (!Array.isArray(records)) {
    const details = labelled({ MESSAGE: textOfFault(records) });
    return { key: "IMPORT_DATA_ERROR_INVALID_DATA", details, data: records };
  }
  const people = new PersonnelImport(models, new ImportLog(models, subModule, login));
  return { key: "IMPORT_DATA_START_OK", data: people.importWorkerData(records, kind) };
}

/** Adds people with their departments and cards, one after another. Whoever and whatever is there stays as it is. */
class PersonnelImport {
  private readonly report = new ImportReport();
  private readonly departments = new Map<string, number>();
  /** Those of everybody who was there before, dismissed or not. A file without short names can't tell namesakes apart. */
  private readonly takenNames = new Set<string>();

  constructor(
    private readonly models: Models,
    private readonly log: ImportLog,
  ) {}

  /** It never rejects. */
  async importWorkerData(records: readonly FileRecord[], kind: FileKind): Promise<ImportReport> {
    const { log, report } = this;
    const quantities = () => ({ IMPORTED: report.imported, REFUSED: report.refused });
    try {
      await besideNoLoad(async () => {
        if (!withShortNames.includes(kind)) await this.takeNames();
        for await (const record of unhurried(records)) await this.add(record);
      });
      log.end("IMPORT_DATA_OK", quantities());
    } catch (error) {
      report.error = (error as Error).message;
      log.end("IMPORT_DATA_ERROR", { MESSAGE: report.error, ...quantities() });
    }
    return report;
  }

  private async takeNames(): Promise<void> {
    for await (const people of this.models.Employee.table.blocks(undefined, { columns: ["fullName"] }))
      for (const { fullName } of people) {
        this.takenNames.add(nameKey(fullName));
        // Our own sheet has three words of a name.
        this.takenNames.add(nameKey(fullName.split(" ", 3).join(" ")));
      }
  }

  private async add(record: FileRecord): Promise<void> {
    if (isObject(record) && "newDepartment" in record) {
      await this.departmentOf({ name: record.newDepartment });
      return;
    }
    if (isObject(record) && "columnLeftOut" in record) {
      this.report.tell("columnsLeftOut", record.columnLeftOut);
      return;
    }
    const refusal = misfitOf(record) ?? (await this.create(record).catch(becauseOf));
    if (!refusal) {
      this.report.imported++;
      return;
    }
    this.report.refused++;
    this.report.leaveOut({ name: nameOf(record), ...refusal });
    const MESSAGE = Object.values(refusal).join(" ");
    this.log.journal("EMPLOYEE_ADD_ERROR", { "Employee full name": record?.fullName, MESSAGE });
  }

  /**
   * Answers why there is nobody new. People come with their departments and cards or not at all: without them they would be
   * refused as their own namesakes next time.
   */
  private async create(record: WorkerRecord): Promise<Refusal | undefined> {
    const { identifiers, department: sent, ...person } = record;
    const department = typeof sent === "object" ? sent : { name: String(sent ?? "").trim() };
    const isThere = this.takenNames.has(nameKey(nameOf(record)));
    // A department that can't be made keeps nobody out.
    const membership =
      !isThere && department?.name?.trim() && (await this.departmentOf(department).catch(() => undefined));
    if (sent && membership === undefined) this.report.tell("columnsLeftOut", "department");
    const imgDist = person.imgDist && !photo.test(person.imgDist) ? "" : person.imgDist;
    const { Employee, Identifier, connection } = this.models;
    const cards = { new: [identifiers ?? []].flat() };
    this.leaveFields(person, Employee.table);
    for (const card of cards.new) this.leaveFields(card, Identifier.table);
    const added = await connection.save(async () => {
      if (isThere) return failure("ERROR_ALREADY_EXIST", "The name is there already.");
      const created = unwrap(await Employee.add({ ...(person as NewEmployee), imgDist }));
      const { id } = created;
      this.log.person(id, "EMPLOYEE_ADD_OK", created);
      // A card whose holder has no rules yet would reach no door.
      if (membership) await connectWorkerToDepartment(this.models, id, [membership], this.log.login);
      return ok("The person is there", await attachIdentifiersToWorker(this.models, id, cards, this.log));
    });
    if (!isOk(added))
      return added.status === "ERROR_ALREADY_EXIST" ? { reason: "namesake" } : becauseOf(added);
    this.report.cards += cards.new.length - added.data.length;
    for (const card of added.data) this.report.leaveOut({ name: nameOf(record), ...card });
    return undefined;
  }

  /** It throws what keeps the department from being made, as a result. */
  private async departmentOf(department: NewDepartment): Promise<number> {
    const { name } = department;
    const known = this.departments.get(name);
    if (known) return known;
    const { id, isOpen } = unwrap(await departmentOf(this.models, department, this.log.login));
    this.departments.set(name, id);
    if (isOpen) this.report.tell("openDepartments", name);
    return id;
  }

  /** Tells which filled fields of a record have no column in its table. */
  private leaveFields(record: object, { definition }: { definition: { columns: object } }): void {
    for (const [name, value] of Object.entries(record))
      if (value && !Object.hasOwn(definition.columns, name)) this.report.tell("columnsLeftOut", name);
  }
}

type Refusal = Omit<LeftOut, "name">;

function becauseOf({ message }: { message: string }): Refusal {
  return { reason: "invalid", details: message };
}

/** Why a record names nobody. Sheets have no short names: only one that is missing altogether counts. */
function misfitOf(record: WorkerRecord | null): Refusal | undefined {
  if (!isObject(record)) return { reason: "noName" };
  const { fullName, shortName, doubledCard } = record;
  if (doubledCard) return { reason: "knownCard", card: doubledCard };
  if (typeof fullName !== "string" || !fullName.trim()) return { reason: "noName" };
  return shortName === undefined ? becauseOf({ message: "There is no short name." }) : undefined;
}

function isObject<T>(record: T): record is T & object {
  return typeof record === "object" && record !== null;
}

/** A file can name anything. */
function nameOf(record: WorkerRecord | null): string {
  return String(record?.fullName ?? "").slice(0, 255);
}
