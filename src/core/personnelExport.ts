import { pipeline } from "node:stream/promises";
import { stringify } from "csv-stringify";
import type { DetailedEmployee } from "../models/employee.ts";
import { models } from "../models/index.ts";
import { writeDatedFile } from "../utils/datedFile.ts";
import { attempt, type BasicResponse, found, ok } from "../utils/response.ts";
import { unhurried } from "../utils/unhurried.ts";
import { writeWorkbook } from "../utils/workbook.ts";
import { exportFolder } from "./databaseDump.ts";
import { workersSheet } from "./personnel/workersSheet.ts";
import { element } from "./personnel/workersXml.ts";

type People = readonly DetailedEmployee[];

const AUTHOR = "Vemo";
const properties = { creator: AUTHOR, lastModifiedBy: AUTHOR, created: new Date(1988, 0, 19) };

/** Writes people with their cards into a new file, and answers its name. */
export function exportWorkers(people: People, format: "json" | "xml"): Promise<string> {
  const texts = format === "json" ? jsonOf(people) : xmlOf(people);
  return writeDatedFile(exportFolder(), "workers_", `.${format}`, (file) =>
    pipeline(unhurried(texts), file.createWriteStream()),
  );
}

/** The same as a sheet, with a row for each card. Without people given, it is everybody. */
export function exportWorkersInfoCsvOrXlsx(
  format: "csv" | "xlsx",
  people?: People,
): Promise<BasicResponse<string>> {
  return attempt(async () => {
    const sheet = workersSheet(people ?? found(await models.Employee.readData()) ?? []);
    const name = await writeDatedFile(exportFolder(), "workers-", `.${format}`, (file) => {
      const output = file.createWriteStream();
      if (format === "xlsx") {
        const dates = { lastPrinted: properties.created, modified: new Date() };
        return writeWorkbook(output, { ...properties, ...dates }, [sheet]);
      }
      const columns = sheet.columns.map(({ title }) => title);
      const cast = { date: (date: Date) => date.toISOString(), boolean: String };
      return pipeline(unhurried(sheet.rows), stringify({ header: true, columns, cast }), output);
    });
    return ok("Create faile ok", name);
  });
}

function* jsonOf(people: People): Generator<string> {
  let separator = "[";
  for (const person of people) {
    yield separator + JSON.stringify(workerOf(person));
    separator = ",";
  }
  yield people.length > 0 ? "]" : "[]";
}

function* xmlOf(people: People): Generator<string> {
  yield "<root>\n";
  for (const [place, person] of people.entries())
    yield (place > 0 ? "\n" : "") + element("worker", workerOf(person));
  yield "\n</root>";
}

/** Without ids, which are others elsewhere, and without rules and departments. */
function workerOf({ id, parameters, selectedDepartments, departmentsInfo, ...person }: DetailedEmployee) {
  const identifiers = person.identifiers.map(({ id, employeeId, identifierTypeId, ...card }) => ({
    ...card,
    identifierTypeId,
  }));
  return { ...person, identifiers };
}
