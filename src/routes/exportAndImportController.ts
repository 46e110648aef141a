import { rm } from "node:fs/promises";
import type { Request } from "express";
import { dumpDatabase, exportFolder } from "../core/databaseDump.ts";
import { loadDatabase, uploadFolder } from "../core/databaseLoad.ts";
import { UserRole } from "../core/userRole.ts";
import { models } from "../models/index.ts";
import { route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";
import { largeUpload } from "./frame/uploads.ts";

const EXPORT_AND_IMPORT = "EXPORT_AND_IMPORT";

export const router = createRouter();

/** Everything that moves with a site, for `importDataHandler` of another server. */
const exportDataHandler = route(EXPORT_AND_IMPORT, "EXPORT_DATA", "always", async (request) => {
  const name = await dumpDatabase(models, senderOf(request));
  return {
    key: "EXPORT_DATA_OK",
    // With a root, a data directory below a hidden folder is no obstacle.
    reply: (response) => response.download(name, name, { root: exportFolder() }),
  };
});

const importDataHandler = route(EXPORT_AND_IMPORT, "IMPORT_DATA", "always", async (request) => {
  const [file] = filesOf(request);
  if (!file) return { key: "IMPORT_DATA_ERROR_INVALID_DATA" };
  try {
    if (!file.originalname.endsWith("json")) return { key: "IMPORT_DATA_ERROR_WRONG_FILE_TYPE" };
    return await loadDatabase(request.core, models, file.path, senderOf(request));
  } finally {
    await rm(file.path, { force: true });
  }
});

router.get("/export", exportDataHandler);
router.post("/import", largeUpload(uploadFolder), importDataHandler);

function senderOf({ user }: Request) {
  return { login: user?.login || "-", isAdmin: user?.role === UserRole.ADMIN };
}

function filesOf({ files }: Request): Express.Multer.File[] {
  return Array.isArray(files) ? files : [];
}
