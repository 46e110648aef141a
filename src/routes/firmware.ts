/*
 * Takes firmware for a converter or a controller, begins the update and tells how far it is. Both
 * uploads settle the id, the file and the driven converter first, then refuse if an update is
 * already running, whichever device it is for. The state lives in `firmwareGlobal`, which the
 * status route reads and puts into the words of the person asking.
 */
import { extname } from "node:path";
import type { Request } from "express";
import { type FirmwareProgress, firmwareGlobal, UPDATE_IS_RUNNING } from "../core/converterClass.ts";
import { ModuleLog } from "../core/moduleLog.ts";
import { Refusal } from "../core/outcome.ts";
import { ReportLanguage } from "../core/report/reportLanguage.ts";
import { HttpRestResponse } from "../utils/response.ts";
import { pooledConverter } from "./devices/deviceManager.ts";
import { carrierOf, controllerIdOf } from "./devices/onController.ts";
import { recordOf, whole } from "./frame/fields.ts";
import { labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";
import { uploads } from "./frame/uploads.ts";

/**
 * `refusal` stays on the server: `toldTo` has made a message of it by then.
 */
export type FirmwareStatus = Omit<FirmwareProgress, "refusal"> | { status: "idle"; percent: 0 };

/** The name under which the browser sends it. */
const FILE_FIELD = "0";

const log = new ModuleLog("CONVERTER_ROUTE");

export const router = createRouter();

/* Both only begin the update: it takes minutes, and open pages ask for its status. */

router.post(
  "/converter/:id/firmware",
  uploads(1),
  route("CONVERTER_ROUTE", "CONVERTER_FIRMWARE", "always", (request) => {
    // Holds the id as it was sent, so the journal shows a misshapen one too.
    const named = labelled({ "CONVERTER ID": request.params.id });
    const wrongId = { key: "CONVERTERS_ID_ERROR_INVALID_DATA", details: named } as const;
    // Ends the request with `wrongId` if the id has no leading digits; "12abc" is read as 12.
    const { id } = recordOf(request.params, { id: whole }, wrongId);
    const file = firmwareFile(request);
    const converter = pooledConverter(request, id);
    if (!converter) return { key: "CONVETER_GET_ERROR_NOT_FOUND", details: named };
    // Nothing is awaited between this check and the start below, so no other request can slip in
    // between.
    if (firmwareGlobal.updating)
      return { key: "CONVERTER_FIRMWARE_UPDATE_ERROR", details: labelled({ MESSAGE: UPDATE_IS_RUNNING }) };
    // The promise goes to the log instead of being awaited, and the reply leaves at once.
    log.watch("CONVERTER_FIRMWARE", converter.updateFirmware(file.buffer));
    return { key: "CONVERTER_FIRMWARE_UPDATE_START", details: named };
  }),
);

router.post(
  "/controller/:id/firmware",
  uploads(1),
  route("CONTROLLER_ROUTE", "CONTROLLER_FIRMWARE", "always", async (request) => {
    const id = controllerIdOf(request);
    const { buffer, originalname } = firmwareFile(request);
    const converter = await carrierOf(request, id);
    // Comes after `carrierOf`, since another update may have begun during that wait.
    if (firmwareGlobal.updating)
      return { key: "CONTROLLER_FIRMWARE_UPDATE_ERROR", details: labelled({ MESSAGE: UPDATE_IS_RUNNING }) };
    log.watch("CONTROLLER_FIRMWARE", converter.updateControllerFirmware(id, buffer, originalname));
    return { key: "CONTROLLER_FIRMWARE_UPDATE_START", details: labelled({ "CONTROLLER ID": id }) };
  }),
);

router.get("/converter/firmware/status", (request, _response, next) => {
  const { result, updating } = firmwareGlobal;
  // A finished or failed update stays visible until the next one replaces it. Progress counts
  // while an update is running; left over at 40 percent with `updating` false, it is told as idle
  // with 0.
  const isKnown = result !== null && (updating || result.status !== "progress");
  const status: FirmwareStatus = isKnown ? toldTo(request, result) : { status: "idle", percent: 0 };
  next(new HttpRestResponse(200, "Firmware status", "CONVERTER_FIRMWARE_STATUS", status));
});

/** The journal has one language, people have theirs. */
function toldTo({ user, lang }: Request, { refusal, ...progress }: FirmwareProgress): FirmwareStatus {
  // Without a refusal, or for somebody with no language set, the message stays as the journal has
  // it.
  if (!refusal || !user?.lang) return progress;
  const text = new ReportLanguage(lang, user.lang).text(`firmwareModal.refusals.${refusal.name}`);
  // Fills places such as `_NAME_` from the refusal's values by the name between the underscores; a
  // value that is missing shows as "-".
  const message = text.replaceAll(/_([A-Z]+)_/g, (_place, name) => String(refusal.values[name] ?? "-"));
  // An empty translation falls back to the journal's text.
  return { ...progress, message: message || progress.message };
}

function firmwareFile({ files }: Request): Express.Multer.File {
  // Gives false where `files` is no list, and undefined where no file has the field's name; both
  // end in the same refusal.
  const file = Array.isArray(files) && files.find(({ fieldname }) => fieldname === FILE_FIELD);
  if (!file) throw new Refusal({ key: "CONVERTER_FIRMWARE_FILE_ERROR_INVALID_DATA" });
  // The last extension decides, whatever its case: "NEW.ROM" passes, "new.rom.bin" doesn't.
  if (extname(file.originalname).toLowerCase() !== ".rom")
    throw new Refusal({ key: "CONVERTER_FIRMWARE_FILE_ERROR_TYPE" });
  return file;
}
