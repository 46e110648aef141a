/*
 * Prepares a check and a job, and gives both to FirmwareUpdate, which runs them. The check throws
 * a refusal, or returns the controller, its serial number and the data area that the job works
 * with. The job pauses, sends the data while it reports progress, waits for the restart and reads
 * the passport, whose version is its result.
 */
import { type BasicResponse, isOk, unwrap } from "../../../utils/response.ts";
import {
  type Controller,
  checkControllerFirmwareSupported,
  checkControllerRomForDevice,
  firmwareUpdateControllerK480Vantel,
  LONGEST_FIRMWARE_DATA,
  pushBasicInfo,
} from "../../controllerClass.ts";
import type { ConvertorClass } from "../../converterClass.ts";
import { dataAreaOf } from "../../firmwareFile.ts";
import { refusal } from "../../firmwareRefusal.ts";
import { HEADER_BYTE } from "../../vantelProtocol.ts";
import { isWebInterfaceDeviceType } from "../../vantelTypes.ts";
import { getControllerInfoOrign } from "../information.ts";
import { refuseConverterFile } from "./converterFile.ts";
import { FirmwareUpdate } from "./update.ts";

/* In milliseconds. */
const DEF_FIRMWARE_PROG_IDLE_MS = 1500;
/**
 * Serves both as the wait for the restart and as the time for which the controller is left alone
 * when that wait is cut short.
 */
const DEF_FIRMWARE_CTRL_RESTART_MS = 3000;

/** Gives a controller new firmware, over the line of its converter, which stays open. */
export function updateControllerFirmware(
  converter: ConvertorClass,
  controllerId: number,
  file: Buffer,
  fileName: string,
): Promise<BasicResponse> {
  const { controllersManager, info, line } = converter;
  const listed = controllersManager.listMap.get(controllerId);
  const update = new FirmwareUpdate(converter, "CONTROLLER", listed);
  // Goes from the line over the type of the converter to the controller and its file, so the first
  // obstacle is the one reported.
  const check = () => {
    const carriers = "K480-Vantel (COM) или K480-WEB (TCP)";
    update.checkLine(
      file,
      `Обновление прошивки контроллера возможно только через конвертер ${carriers}, линия этого конвертера - [${line.type}]`,
    );
    if (isWebInterfaceDeviceType(info.type))
      throw refusal(
        `Прибор [${info.type}] обновляется через свой веб-интерфейс - загрузчик контроллера Vemo не обслуживает`,
        "BY_WEB_PAGE",
        { TYPE: info.type ?? "-" },
      );
    return checkController(listed, file, fileName);
  };
  return update.run(check, async ({ controller, dataArea, serial }) => {
    // Read only when the job runs, because the client may have changed or gone since the call.
    const { client } = converter;
    if (!client) throw refusal("У конвертера нет линии", "NO_LINE");
    await update.pause(DEF_FIRMWARE_PROG_IDLE_MS);
    await firmwareUpdateControllerK480Vantel(client, serial, dataArea, fileName, (percent) =>
      update.progress(percent),
    );
    // Without a completed restart nothing is read from the controller, and the job ends without a
    // version.
    if (!(await update.restart(DEF_FIRMWARE_CTRL_RESTART_MS))) {
      controller.leaveAlone(DEF_FIRMWARE_CTRL_RESTART_MS);
      return undefined;
    }
    const passport = await getControllerInfoOrign(
      { header: HEADER_BYTE, line: client },
      controller.props.idOnBus,
    );
    // The data has been sent by now, so an unreadable passport is handled as a missing version and
    // not thrown as a refusal.
    if (!isOk(passport)) return update.missVersion(passport);
    // Brings the known details up to date at once, without waiting for another reading.
    pushBasicInfo(controller, passport.data);
    return passport.data.firmwareVersion;
  });
}

function checkController(controller: Controller | undefined, file: Buffer, fileName: string) {
  if (!controller)
    throw refusal(
      "Контроллер не найден в списке конвертера, обновите список и повторите",
      "UNKNOWN_CONTROLLER",
    );
  const serial = Number.parseInt(String(controller.props.serial), 10);
  // Written this way round to catch NaN too: a serial of null becomes "null", parses to NaN, and
  // NaN <= 0 would be false.
  if (!(serial > 0)) throw refusal("Некорректный серийный номер контроллера", "UNKNOWN_CONTROLLER");
  const type = unwrap(checkControllerFirmwareSupported(controller.getTypeCode()));
  const dataArea = unwrap(dataAreaOf(file));
  unwrap(checkControllerRomForDevice(file, type, serial));
  refuseConverterFile(file);
  // The name is sent to the device along with the data, so the limit holds for it as well; a name
  // of exactly that length still passes.
  if (fileName.length > LONGEST_FIRMWARE_DATA)
    throw refusal(`Имя файла прошивки длиннее ${LONGEST_FIRMWARE_DATA} символов`, "LONG_NAME", {
      LENGTH: LONGEST_FIRMWARE_DATA,
    });
  return { controller, serial, dataArea };
}
