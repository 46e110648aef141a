/*
 * Reads the converter's address list and compares it with the addresses of its known controllers.
 * If the missing controller's address isn't listed, each listed address that nobody holds is asked
 * for its serial number, and a match tells where the controller is now. The outcome goes to the
 * log as a single report.
 */
import { isOk } from "../../utils/response.ts";
import type { Bus, Controller } from "../controllerClass.ts";
import { timeDiff } from "../helpers.ts";
import { getControllerInfoOrign, getControllerListOrign } from "./information.ts";
import { log } from "./log.ts";

const DEF_UNKNOWN_CONTROLLER_DIAG_INTERVAL = 300_000;

/**
 * Finds out where a controller has gone when the converter doesn't know its address any more, and tells the
 * system journal. It changes nothing: the next scan does.
 */
export async function diagnoseUnknownController(
  bus: Bus,
  controller: Controller,
  converter: { serial: string | undefined; controllers: Iterable<Controller> },
): Promise<void> {
  const { serial, idOnBus } = controller.props;
  if (!timeDiff(Date.now(), controller.lastUnknownDiagStamp ?? 0, DEF_UNKNOWN_CONTROLLER_DIAG_INTERVAL))
    return;
  // Set before the first await, so that a call during the reading already meets the new stamp. A
  // list that can't be read uses up the interval too.
  controller.lastUnknownDiagStamp = Date.now();

  const report = (result: string) =>
    log.report(
      "UNKNOWN_CONTROLLER_DIAG",
      "UNKNOWN_CONTROLLER_DIAG",
      ` CONVERTER S/N: [${converter.serial}] CONTROLLER S/N: [${serial}] ADDR: [${idOnBus}] RESULT: ${result}`,
    );
  const list = await getControllerListOrign(bus);
  if (!isOk(list)) return report(`[LIST_ERROR] MESSAGE: [${list.message}]`);

  const addresses = list.data ?? [];
  const isListed = idOnBus !== null && addresses.includes(idOnBus);
  const occupied = new Set(Array.from(converter.controllers, ({ props }) => props.idOnBus));
  // With 2, 3 and 7 listed, 2, 3 and 5 known and 5 missing, only 7 is asked.
  const free = isListed ? [] : addresses.filter((address) => !occupied.has(address));
  const found: string[] = [];
  let result = isListed ? "IN_LIST" : "NOT_FOUND";
  for (const address of free) {
    const passport = await getControllerInfoOrign(bus, address);
    // An address that doesn't answer is reported as "?" and doesn't end the search.
    const stranger = isOk(passport) ? String(passport.data.serial) : "?";
    found.push(`${address}=${stranger}`);
    if (stranger === String(serial)) result = `MOVED TO ADDR ${address}`;
  }
  report(`[${result}] CONVERTER LIST: [${addresses.join(",")}] FREE ADDR S/N: [${found.join(", ")}]`);
}
