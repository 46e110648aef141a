/*
 * Lets a page watch and steer the backups, check a schedule, list the copies and download one. The
 * work is done by the backup system of the server; the handlers read the request, call it and put
 * its result into an answer. Jobs that may be refused go through jobAnswer, which is given one key
 * for success and one for failure. Downloads take their path from findBackup instead.
 */
import type { Request } from "express";
import { type BackupSystemClass, findBackup } from "../core/backupSytemClass.ts";
import { naturalNumber } from "../utils/numbers.ts";
import { isOk } from "../utils/response.ts";
import { download } from "./frame/download.ts";
import { flag, orElse } from "./frame/fields.ts";
import { labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";
import { serviceOf } from "./frame/service.ts";
import { jobAnswer } from "./maintenance/jobAnswer.ts";

const BACKUP = "BACKUP";

export const router = createRouter();

/**
 * Looked up for the request at hand, so this module holds no backup system of its own.
 */
const backups = (request: Request) => serviceOf(request, "backupSystem");

/** A copy as the page lists it. */
export type { BackupFile } from "../core/backupSytemClass.ts";

/**
 * Derived from the method, so the type that the page sees follows any change of it.
 */
export type BackupProgress = ReturnType<BackupSystemClass["getProgress"]>;

router.get(
  "/backup/progress",
  route(BACKUP, "BACKUP_PROGRESS_GET", "always", (request) => ({
    key: "BACKUP_PROGRESS_GET_OK",
    data: backups(request).getProgress(),
  })),
);

router.post(
  "/backup/start",
  route(BACKUP, "BACKUP_START_SYSTEM", "always", (request) =>
    jobAnswer(backups(request).start(), "BACKUP_START_SYSTEM_OK", "BACKUP_START_SYSTEM_ERROR"),
  ),
);

router.post(
  "/backup/stop",
  route(BACKUP, "BACKUP_STOP_SYSTEM", "always", (request) =>
    jobAnswer(backups(request).stop(), "BACKUP_STOP_SYSTEM_OK", "BACKUP_STOP_SYSTEM_ERROR"),
  ),
);

router.post(
  "/backup/pause",
  route(BACKUP, "BACKUP_PAUSE_SYSTEM", "always", (request) => {
    // A state that can't be read as a flag becomes undefined instead of failing the request, and
    // pause is called with that.
    const paused = orElse(flag, undefined)(request.body.state);
    return jobAnswer(backups(request).pause(paused), "BACKUP_PAUSE_SYSTEM_OK", "BACKUP_PAUSE_SYSTEM_ERROR");
  }),
);

// The answer doesn't wait for the copy; how it goes is told by /backup/progress. While one is
// being made, another is refused with ERROR_INVALID_ACCESS.
router.post(
  "/backup/forceStart",
  route(BACKUP, "BACKUP_FORCE_START_SYSTEM", "always", (request) =>
    jobAnswer(backups(request).force(), "BACKUP_FORCE_START_SYSTEM_OK", "BACKUP_FORCE_START_SYSTEM_ERROR"),
  ),
);

/** The answer to an invalid schedule has no data. */
router.put(
  "/backup/validate",
  route(BACKUP, "BACKUP_VALIDATE_SYSTEM", "always", (request) => {
    const { data } = backups(request).validate(request.body.schedule);
    return { key: "BACKUP_VALIDATE_SYSTEM_OK", data };
  }),
);

router.get(
  "/backup/fileList",
  route(BACKUP, "BACKUP_FILE_LIST", "always", async (request) => {
    const { draw, start, length } = request.query;
    const list = await backups(request).fileList(naturalNumber(start), naturalNumber(length));
    // The list has failed here, so of the two keys the second applies.
    if (!isOk(list)) return jobAnswer(list, "BACKUP_FILE_LIST_OK", "BACKUP_FILE_LIST_ERROR");
    const { total, files, limit, offset } = list.data;
    // The list can't be searched, so both totals are the same number. The draw goes back as it
    // came, which lets the table match an answer to its request. Limit and offset are those that
    // the list was really cut by.
    const data = { draw, limit, offset, recordsFiltered: total, recordsTotal: total, data: files };
    return { key: "BACKUP_FILE_LIST_OK", data };
  }),
);

router.get(
  "/backup-file/:fileName",
  route(BACKUP, "BACKUP_DOWNLOAD_FILE", "always", async ({ params }) => {
    const name = String(params.fileName);
    // The name comes from the address, so it isn't joined to a folder here: findBackup decides
    // whether it is a copy, and gives nothing for a folder or a path that leads elsewhere.
    const path = await findBackup(name);
    if (!path)
      return { key: "BACKUP_DOWNLOAD_FILE_ERROR_NOT_FOUND", details: labelled({ "FILE NAME": name }) };
    // The file itself is the reply, so there is no data.
    return { key: "BACKUP_DOWNLOAD_FILE_OK", reply: download(path) };
  }),
);
