import { attempt, type BasicResponse, failure, found, isOk, ok, unwrap } from "../../utils/response.ts";
import { Banks } from "./banks.ts";
import type { ControllerSyncProccess } from "./fullWriteStages.ts";
import { log } from "./log.ts";
import { TIMEZONE_COUNT, TIMEZONE_SIZE, TIMEZONES_BASE_ADDRESS } from "./memory.ts";
import { fillTimePeriodToBuffer } from "./timeZones.ts";
import type { Bus, Controller, ZonePeriod } from "./types.ts";

/** The latest hours that a controller hasn't got yet. */
export class ScheduleSmartSyncStorageClass {
  private batch: readonly ZonePeriod[] | undefined;
  /** What waited when the last process ended is lost: the door may have old ones. */
  private isCertain = false;

  push(periods: unknown): void {
    if (Array.isArray(periods)) this.batch = periods;
  }

  /** Has the hours in the door compared with those of its zone. */
  check(): void {
    this.isCertain = false;
  }

  pull(): readonly ZonePeriod[] | undefined {
    return this.batch;
  }

  isReady(): boolean {
    return !this.isCertain || this.batch !== undefined;
  }

  /** These are in the door. Others may have come meanwhile. */
  clear(written: readonly ZonePeriod[] | undefined): void {
    this.isCertain = true;
    if (this.batch === written) this.batch = undefined;
  }
}

/** Writes the hours that wait. After a start it looks whether the door has those of its zone. */
export async function smartSyncScheduleThread(controller: Controller, bus: Bus): Promise<BasicResponse> {
  const { scheduleSmart } = controller.resources;
  const serial = ` SERIAL: [${controller.props.serial}]`;
  const busy = controller.startBusy("SCHEDULE_WRITE");
  log.console("SYNC_SCHEDULE_THREAD", "SMART_SYNC_PERIODS_START_INFO", serial);
  const result = await attempt(async () => {
    const waiting = scheduleSmart.pull();
    const periods = waiting ?? (await readZoneHours(controller));
    const written = periods ? await writePeriodToController(controller, bus, periods) : ok("No hours");
    // What no controller can take would wait for ever.
    if (written.status === "ERROR_INVALID_PARAMETER")
      log.fault("SYNC_SCHEDULE_THREAD", `${serial} ${written}`);
    else if (!isOk(written)) return written;
    scheduleSmart.clear(waiting);
    return ok("Sync shcedule succssfully.");
  });
  log.console("SYNC_SCHEDULE_THREAD", "SMART_SYNC_PERIODS_END_INFO", serial);
  controller.endBusy(busy);
  return result;
}

/** Writes the hours of the zone as a stage of a greater work, which goes on whatever comes of it. */
export async function syncShceduleThread(
  controller: Controller,
  bus: Bus,
  stage: ControllerSyncProccess,
): Promise<void> {
  log.console("SYNC_SCHEDULE_THREAD", "SYNC_SCHEDULE_TREAD_INFO", `  ID: [${controller.props.id}]`);
  stage.start(1);
  const result = await attempt(async () => {
    const periods = await readZoneHours(controller);
    if (!periods) return failure("ERROR_NOT_FOUND", "Get period, controller doesn't have entity");
    // Until they are written they wait there, whatever happens.
    controller.resources.scheduleSmart.push(periods);
    const written = await writePeriodToController(controller, bus, periods);
    log.console("SYNC_SCHEDULE_THREAD", "WRITE_TIME_PERIOD_INFO", ` ${written.status}`);
    if (isOk(written)) controller.resources.scheduleSmart.clear(periods);
    return written;
  });
  if (result.status === "ERROR_NOT_READY") throw result;
  stage.update(1);
  stage.end(isOk(result) ? null : result);
}

/** Nothing for a door without a zone. */
async function readZoneHours({ props, services }: Controller): Promise<readonly ZonePeriod[] | undefined> {
  return found(await services.models.Controller.getTimePeriods(props.id));
}

/** Writes the hours of a zone in their order: the mask of a card counts them so. Those that are there stay. */
async function writePeriodToController(
  controller: Controller,
  bus: Bus,
  periods: readonly ZonePeriod[],
): Promise<BasicResponse<undefined>> {
  if (periods.length === 0 || periods.length > TIMEZONE_COUNT)
    return failure("ERROR_INVALID_PARAMETER", `A controller takes 1 to 7 periods, not ${periods.length}`);
  const banks = new Banks(controller, bus);
  const standing = unwrap(await banks.read(TIMEZONES_BASE_ADDRESS, periods.length * TIMEZONE_SIZE));
  const refusals: BasicResponse<undefined>[] = [];
  for (const [slot, record] of periods.map(fillTimePeriodToBuffer).entries()) {
    const start = slot * TIMEZONE_SIZE;
    const isThere = (bank: Uint8Array) => record.every((byte, index) => bank[start + index] === byte);
    if (standing.every(isThere)) continue;
    const written = await banks.write(TIMEZONES_BASE_ADDRESS + start, record);
    if (!isOk(written)) refusals.push(written);
  }
  const [refusal] = refusals;
  if (!refusal) return ok("Write Schedules to controller done successfully.");
  log.report("WRITE_PERIOD_TO_CONTROLLER", "UNEXPTED_ERROR", ` MESSAGE: [${refusal}]`);
  return refusal;
}
