import { outlast } from "../../models/database/outage.ts";
import { isOk } from "../../utils/response.ts";
import { ControllerStates } from "../controllersTypes.ts";
import type { Controller } from "./controller.ts";
import { writeAfterMove } from "./fullWriteRequest.ts";
import { log } from "./log.ts";
import { withPassport } from "./passport.ts";
import { deviceWith } from "./props.ts";
import type { Passport, ScanRecord } from "./types.ts";

/** A controller on the bus that the list doesn't hold. */
export interface Stranger {
  idOnBus: number;
  passport: Passport;
}

/**
 * Gives the controllers of a list their passports and addresses, as a scan has found them by serial number. Whoever
 * stood at such an address leaves it: the cards of one door must not be written into another.
 */
export function mergeScan(controllers: readonly Controller[], found: readonly ScanRecord[]): Stranger[] {
  const passports = new Map<number, Passport>();
  const strangers: Stranger[] = [];
  for (const { idOnBus, passport } of found) {
    // Without a serial number one controller can't be told from another.
    if (!isOk(passport) || !passport.data.serial) continue;
    const controller = controllers.find((one) => hasSerial(one, passport.data.serial));
    passports.set(idOnBus, passport.data);
    if (controller) {
      const hasMoved = controller.props.inSystem && controller.lastAddress !== idOnBus;
      controller.info = withPassport(controller.info, passport.data);
      controller.joinBus(idOnBus);
      if (hasMoved)
        log.watch(
          "SCAN",
          outlast(() => writeAfterMove(controller, idOnBus)),
        );
    } else strangers.push({ idOnBus, passport: passport.data });
  }
  for (const controller of controllers) {
    const { evacuatedAddress, lastAddress, props, services } = controller;
    const evacuated = passports.get(evacuatedAddress ?? 0);
    if (evacuated) services.models.Evacuation.share(props.device, deviceWith(evacuated.serial));
    const passport = passports.get(lastAddress ?? 0);
    if (!passport || hasSerial(controller, passport.serial)) continue;
    takeOffBus(controller);
  }
  return strangers;
}

/** A number equals its decimal text. */
export function hasSerial({ props }: Controller, serial: string | number | null): boolean {
  return String(props.serial) === String(serial);
}

function takeOffBus(controller: Controller): void {
  const { props } = controller;
  controller.loseAddress();
  if (props.inSystem && props.state === ControllerStates.ACTIVE) controller.setOfflineState(true);
}
