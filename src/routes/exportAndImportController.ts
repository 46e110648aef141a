/*
 * Lets whole dumps and lists of people out of the system and takes them in again. An export leaves
 * a file in `exportFolder()`, and `exported` turns its name into a download. An import finds its
 * upload on disk, put there by `uploadToDisk`, and works inside `withUpload`, which deletes the
 * file when the work has settled. The routes for people share the factory `importing` and differ
 * in the kind of file and the ending they ask for. Whole dumps pass `administratorsAlone` first.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { Request, RequestHandler } from "express";
import { dumpDatabase, exportFolder } from "../core/databaseDump.ts";
import { loadDatabase, uploadFolder } from "../core/databaseLoad.ts";
import { exportWorkers, exportWorkersInfoCsvOrXlsx } from "../core/personnelExport.ts";
import { type FileKind, importPersonnel } from "../core/personnelImport.ts";
import { UserRole } from "../core/userRole.ts";
import { models } from "../models/index.ts";
import { HttpRestResponse, isOk } from "../utils/response.ts";
import { download } from "./frame/download.ts";
import { lateData } from "./frame/lateData.ts";
import { loginOf } from "./frame/read.ts";
import { type Answer, because, labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";
import { uploadToDisk } from "./frame/uploads.ts";

const EXPORT_AND_IMPORT = "EXPORT_AND_IMPORT";

/** The formats in which people leave the system, and come back. */
const ownFormats = ["json", "xml", "csv"] as const;

export const router = createRouter();

/** A dump holds the PIN of every card, and whoever loads one can lead doors elsewhere or rewrite who has passed them. */
const administratorsAlone: RequestHandler = ({ user }, _response, next) => {
  // A request without a user has no role either, and is refused like any other.
  if (user?.role === UserRole.ADMIN) return next();
  next(new HttpRestResponse(403, "Whole dumps are for administrators alone", "FORBIDDEN", {}));
};

/** Everything that moves with a site, for `importDataHandler` of another server. */
const exportDataHandler = route(EXPORT_AND_IMPORT, "EXPORT_DATA", "always", async () => {
  return exported(await dumpDatabase(models));
});

const importDataHandler = route(EXPORT_AND_IMPORT, "IMPORT_DATA", "always", (request) =>
  withUpload(request, async (file) => {
    if (!file) return { key: "IMPORT_DATA_ERROR_INVALID_DATA" };
    if (!file.originalname.endsWith("json")) return { key: "IMPORT_DATA_ERROR_WRONG_FILE_TYPE" };
    // The promise is handed to `withUpload`, so the file stays on disk until the load has settled.
    return loadDatabase(request.core, models, file.path, loginOf(request));
  }),
);

const exportDataUsersHandler = route(
  EXPORT_AND_IMPORT,
  "EXPORT_USER_DATA",
  "always",
  async ({ params }, { journal }) => {
    // Narrows free text from the path to one of the three formats; "xlsx", for instance, finds
    // nothing and ends on the next line.
    const format = ownFormats.find((own) => own === params.format);
    if (!format) return { key: "UNEXPTED_ERROR" };
    const isSheet = format === "csv";
    const file = isSheet
      ? await exportWorkersInfoCsvOrXlsx(models, format)
      : await exportWorkers(models, format);
    if (isOk(file)) {
      // An entry of its own beside the answer's. With nobody to export it says "not found", and
      // the file is sent all the same.
      journal({ key: file.data.quantity > 0 ? "EMPLOYEES_GET_OK" : "EMPLOYEES_GET_ERROR_NOT_FOUND" });
      return exported(file.data.name);
    }
    // What the database refuses has a status of its own.
    if (file.status !== "UNEXPTED_ERROR")
      return { key: "EMPLOYEES_GET_ERROR", details: labelled({ MESSAGE: file.message }) };
    // The two exporters fail with different keys, so the journal tells a sheet from a file that
    // couldn't be written.
    return isSheet
      ? { key: "EXPORT_DATA_ERROR", details: labelled({ STATUS: file.status }) + because(file) }
      : { key: "EXPORT_DATA_ERROR_NOT_WRITE_FILE", details: labelled({ ERROR: file.message }) };
  },
);

const exportDataToMRVDataExelHandler = route(
  EXPORT_AND_IMPORT,
  "EXPORT_DATA_TO_MRV_EXEL",
  "always",
  async () => {
    const sheet = await exportWorkersInfoCsvOrXlsx(models, "xlsx");
    if (isOk(sheet)) return exported(sheet.data.name);
    return { key: "EXPORT_DATA_ERROR", details: labelled({ MESSAGE: sheet.message }) };
  },
);

/**
 * No ending is given, and `endsWith("")` is true for any name. A format that isn't known leaves
 * the kind undefined, which is answered as a wrong file type.
 */
const importDataUsersHandler = importing("IMPORT_DATA_USERS", ({ params: { format } }) =>
  ownFormats.find((own) => own === format),
);
const parseFileMiravoXMLHandler = importing("IMPORT_MRV_DATA_XML", () => "miravoXml", "xml");
const importDataMiravoXLSXHandler = importing("IMPORT_DATA_MRV_XLSX", () => "miravoXlsx", "xlsx");
const importDataPellionHandler = importing("IMPORT_DATA_PLN_CSV", () => "pellion", "csv");

router.get("/export", administratorsAlone, exportDataHandler);
router.get("/export/workers/:format", exportDataUsersHandler);
router.get("/export/miravo", exportDataToMRVDataExelHandler);
// The guard has to come before `uploadToDisk`: the handler at the end is what deletes the file,
// and a refused request never gets there.
router.post(
  "/import",
  administratorsAlone,
  uploadToDisk(uploadFolder, Number.POSITIVE_INFINITY),
  importDataHandler,
);
router.post("/import/workers/:format", uploadToDisk(uploadFolder), importDataUsersHandler);
router.post("/import/miravo/xml", uploadToDisk(uploadFolder), parseFileMiravoXMLHandler);
router.post("/import/miravo/xlsx", uploadToDisk(uploadFolder), importDataMiravoXLSXHandler);
router.post("/import/pellion", uploadToDisk(uploadFolder), importDataPellionHandler);

function exported(name: string): Answer {
  return { key: "EXPORT_DATA_OK", reply: download(join(exportFolder(), name)) };
}

/** Begins to add the people of an uploaded file whose name has the ending. */
function importing(subModule: string, kindOf: (request: Request) => FileKind | undefined, ending = "") {
  return route(EXPORT_AND_IMPORT, subModule, "always", (request) =>
    withUpload(request, async (file) => {
      const kind = kindOf(request);
      // A missing file is dealt with before kind and ending, and the Miravo XML route has a key of
      // its own for it.
      if (!file && kind === "miravoXml") return { key: "IMPORT_DATA_ERROR_INVALID_DATA" };
      if (!file) return { key: "UNEXPTED_ERROR", text: "There is no file." };
      if (!kind || !file.originalname.endsWith(ending)) return { key: "IMPORT_DATA_ERROR_WRONG_FILE_TYPE" };
      const sent = { kind, path: file.path, subModule, login: loginOf(request) };
      const outcome = await importPersonnel(models, sent);
      // The outcome may come while people are still being added; its data is a promise then, and
      // `lateData` does the replying. `withUpload` deletes the file at this point, so
      // `importPersonnel` must not need it any longer once it has resolved.
      return outcome.data instanceof Promise ? { ...outcome, reply: lateData } : outcome;
    }),
  );
}

async function withUpload(
  { files }: Request,
  use: (file: Express.Multer.File | undefined) => Promise<Answer>,
): Promise<Answer> {
  // The first file counts, and a request without a list of files gives undefined, which the
  // callers answer themselves.
  const [file] = Array.isArray(files) ? files : [];
  try {
    // Without `await` the `finally` would run at once and delete the file while it is being read.
    return await use(file);
  } finally {
    // Runs after a failure too, which then goes on to the caller. With `force`, a file that is
    // already gone is no error.
    if (file) await rm(file.path, { force: true });
  }
}
