import { AsyncResource } from "node:async_hooks";
import type { RequestHandler } from "express";
import multer from "multer";

const UPLOAD_LIMIT = (Number(process.env.UPLOAD_MAX_FILE_SIZE_MB) || 32) * 1024 * 1024;

/** The other fields of a form are held in memory, too, each with up to a megabyte. */
const FIELD_LIMIT = 20;

/**
 * Stands before a route that takes files, `router.post(path, uploads(1), route(...))`, and reads up to so many of them
 * into `request.files`.
 */
export function uploads(files: number): RequestHandler {
  return reader({ limits: { files, fileSize: UPLOAD_LIMIT, fields: FIELD_LIMIT } });
}

/**
 * The same for one file that goes into a folder on the disk, out of which the route deletes it. To put a large one together
 * in memory would hold the event loop.
 */
export function uploadToDisk(prepareFolder: () => string, fileSize = UPLOAD_LIMIT): RequestHandler {
  const storage = multer.diskStorage({
    destination: (_request, _file, done) => {
      try {
        done(null, prepareFolder());
      } catch (error) {
        done(error as Error, "");
      }
    },
  });
  return reader({ storage, limits: { files: 1, fileSize, fields: FIELD_LIMIT } });
}

function reader(options: multer.Options): RequestHandler {
  const read = multer({ ...options, defParamCharset: "utf8" }).any();
  // The reader goes on in the events of the body, which don't know whose request they belong to.
  return (request, response, next) => read(request, response, AsyncResource.bind(next));
}
