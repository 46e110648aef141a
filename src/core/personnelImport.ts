import type { NewEmployee } from "../models/employee.ts";
import { models } from "../models/index.ts";
import { isOk, unwrap } from "../utils/response.ts";
import { unhurried } from "../utils/unhurried.ts";
import { besideNoLoad } from "./databaseLoad.ts";
import { connectWorkerToDepartment } from "./employeesClass.ts";
import type { Outcome } from "./outcome.ts";
import { ImportLog } from "./personnel/importLog.ts";
import type { DepartmentRecord } from "./personnel/miravoXml.ts";
import { attachIdentifiersToWorker } from "./personnel/newCards.ts";
import { departmentOf } from "./personnel/newDepartment.ts";
import type { FileKind } from "./personnel/readers.ts";
import { type RecordsOf, readFile } from "./personnel/readFile.ts";
import type { NewDepartment, WorkerRecord } from "./personnel/workerRecord.ts";

export type { FileKind } from "./personnel/readers.ts";

/** Files could name any other, which the next change of the photo would delete. */
const photo = /^\.\/uploads\/employees-avatar\/(?!\.+$)[^/\\]+$/;

/** Begins to add the people of a file. The system journal tells how it ends. */
export async function importPersonnel(
  kind: FileKind,
  path: string,
  subModule: string,
  login: string,
): Promise<Outcome> {
  const records = await readFile(kind, path);
  if (!records) return { key: "IMPORT_DATA_ERROR_INVALID_DATA" };
  const people = new PersonnelImport(new ImportLog(subModule, login));
  if (kind === "miravoXml") void people.importDataMiravo(records as RecordsOf<"miravoXml">);
  else void people.importWorkerData(records as WorkerRecord[]);
  return { key: "IMPORT_DATA_START_OK" };
}

/** Adds people with their departments and cards, one after another. Whoever and whatever is there stays as it is. */
class PersonnelImport {
  private imported = 0;
  private refused = 0;
  private readonly departments = new Map<string, number>();

  constructor(private readonly log: ImportLog) {}

  importWorkerData(records: readonly WorkerRecord[]): Promise<void> {
    return this.toTheEnd(async () => {
      for await (const record of unhurried(records)) await this.add(record);
    });
  }

  importDataMiravo(departments: readonly DepartmentRecord[]): Promise<void> {
    return this.toTheEnd(async () => {
      for (const { name, workers } of departments) {
        await this.departmentOf({ name });
        for await (const worker of unhurried(workers)) await this.add({ ...worker, department: { name } });
      }
    });
  }

  /** It never rejects. */
  private async toTheEnd(add: () => Promise<void>): Promise<void> {
    const quantities = () => ({ IMPORTED: this.imported, REFUSED: this.refused });
    try {
      await besideNoLoad(add);
      this.log.end("IMPORT_DATA_OK", quantities());
    } catch (error) {
      this.log.end("IMPORT_DATA_ERROR", { MESSAGE: (error as Error).message, ...quantities() });
    }
  }

  private async add(record: WorkerRecord): Promise<void> {
    const reason = misfitOf(record) ?? (await this.create(record).catch(({ message }) => message));
    if (reason === undefined) this.imported++;
    else {
      this.refused++;
      this.log.journal("EMPLOYEE_ADD_ERROR", { "Employee full name": record?.fullName, MESSAGE: reason });
    }
  }

  /** Answers why there is nobody new. */
  private async create({ identifiers, department, ...person }: WorkerRecord): Promise<string | undefined> {
    // A department that can't be made keeps nobody out.
    const membership =
      department?.name?.trim() && (await this.departmentOf(department).catch(() => undefined));
    const imgDist = person.imgDist && !photo.test(person.imgDist) ? "" : person.imgDist;
    const added = await models.Employee.add({ ...(person as NewEmployee), imgDist });
    if (!isOk(added)) return added.message;
    const { id } = added.data;
    this.log.person(id, "EMPLOYEE_ADD_OK", added.data);
    // A card whose holder has no rules yet would reach no door.
    if (membership) await connectWorkerToDepartment(id, [membership], this.log.login);
    const cards = { new: [identifiers ?? []].flat() };
    await attachIdentifiersToWorker(id, cards, this.log).catch((error) => this.log.fault(error));
    return undefined;
  }

  /** It throws what keeps the department from being made, as a result. */
  private async departmentOf(department: NewDepartment): Promise<number> {
    const { name } = department;
    const id = this.departments.get(name) ?? unwrap(await departmentOf(department, this.log.login));
    this.departments.set(name, id);
    return id;
  }
}

/** Why a record names nobody. Sheets have no short names: only one that is missing altogether counts. */
function misfitOf(record: WorkerRecord | null): string | undefined {
  if (typeof record !== "object" || record === null) return "It is no record.";
  const { fullName, shortName, leftOut } = record;
  if (leftOut) return leftOut;
  if (typeof fullName !== "string" || !fullName.trim()) return "There is no name.";
  return shortName === undefined ? "There is no short name." : undefined;
}
