/*
 * Streams everybody in the database into a new dated file and answers its name and the number of
 * people. Both exports only choose how people become output, and hand that as a `Write` to
 * `written`, which supplies the people and the file. People are pulled through generators block by
 * block, so the whole list is never collected here. JSON and XML hold each person once with a list
 * of cards, while the sheets repeat the person for each further card.
 */
import type { Writable } from "node:stream";
import { pipeline } from "node:stream/promises";
import { stringify } from "csv-stringify";
import type { DetailedEmployee } from "../models/employee.ts";
import type { Models } from "../models/registry.ts";
import { writeDatedFile } from "../utils/datedFile.ts";
import { attempt, type BasicResponse, ok } from "../utils/response.ts";
import { unhurried } from "../utils/unhurried.ts";
import { writeWorkbook } from "../utils/workbook.ts";
import { exportFolder } from "./databaseDump.ts";
import { workersSheet } from "./personnel/workersSheet.ts";
import { element } from "./personnel/workersXml.ts";

/** A new file, and how many people are in it. */
interface Exported {
  name: string;
  quantity: number;
}

type People = AsyncIterable<DetailedEmployee>;
/**
 * It has to read `people` to the end and settle only when `output` is finished: the count and the
 * file are complete no sooner.
 */
type Write = (people: People, output: Writable) => Promise<void>;

const AUTHOR = "Vemo";
/**
 * Months count from 0, so this is in January.
 */
const FIRST_RELEASE = new Date(1988, 0, 19);

/** Writes everybody with their cards into a file. */
export function exportWorkers(models: Models, format: "json" | "xml"): Promise<BasicResponse<Exported>> {
  const textsOf = format === "json" ? jsonOf : xmlOf;
  return written(models, "workers_", format, (people, output) =>
    pipeline(unhurried(textsOf(people)), output),
  );
}

/** Writes the same as a sheet, with a row for each card. */
export function exportWorkersInfoCsvOrXlsx(
  models: Models,
  format: "csv" | "xlsx",
): Promise<BasicResponse<Exported>> {
  return written(models, "workers-", format, (people, output) => {
    const sheet = workersSheet(people);
    if (format === "xlsx") {
      const properties = {
        creator: AUTHOR,
        lastModifiedBy: AUTHOR,
        created: FIRST_RELEASE,
        lastPrinted: FIRST_RELEASE,
        modified: new Date(),
      };
      return writeWorkbook(output, properties, [sheet]);
    }
    const columns = sheet.columns.map(({ title }) => title);
    // By default the library writes a date as milliseconds and false as an empty text. `timeOf` in
    // the sheet's reader accepts ISO dates but no bare milliseconds.
    const cast = { date: (date: Date) => date.toISOString(), boolean: String };
    // Spreadsheet programs run texts that begin like a formula. `sheetReader` takes the apostrophe away again.
    const options = { header: true, columns, cast, escape_formulas: true };
    return pipeline(unhurried(sheet.rows), stringify(options), output);
  });
}

function written(
  models: Models,
  start: string,
  format: string,
  write: Write,
): Promise<BasicResponse<Exported>> {
  return attempt(async () => {
    let quantity = 0;
    async function* everybody() {
      for await (const people of models.Employee.readDataInBlocks()) {
        // This grows while the file is being written, so it is read only after `writeDatedFile`
        // has answered. Somebody with three cards fills three rows of a sheet but counts once.
        quantity += people.length;
        yield* people;
      }
    }
    const name = await writeDatedFile(exportFolder(), start, `.${format}`, (file) =>
      write(everybody(), file.createWriteStream()),
    );
    return ok("Create faile ok", { name, quantity });
  });
}

async function* jsonOf(people: People): AsyncGenerator<string> {
  yield "[";
  // It goes before each person but the first: two people give `[{…},{…}]` and nobody gives `[]`,
  // both valid JSON.
  let separator = "";
  for await (const person of people) {
    yield separator + JSON.stringify(workerOf(person));
    separator = ",";
  }
  yield "]";
}

async function* xmlOf(people: People): AsyncGenerator<string> {
  yield "<root>\n";
  let separator = "";
  for await (const person of people) {
    // `element` ends without a line break, so the next person brings it along.
    yield separator + element("worker", workerOf(person));
    separator = "\n";
  }
  yield "\n</root>";
}

/** What another system can use of a person: no ids, which are others there, and neither rules nor departments. */
function workerOf({ id, parameters, selectedDepartments, departmentsInfo, ...person }: DetailedEmployee) {
  const identifiers = person.identifiers.map(({ id, employeeId, identifierTypeId, ...card }) => ({
    ...card,
    identifierTypeId,
  }));
  // The shortened cards must come after the spread, or the person's own list would replace them.
  return { ...person, identifiers };
}
