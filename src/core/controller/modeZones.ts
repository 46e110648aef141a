import type { ModePeriod } from "../../models/modePeriods.ts";
import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { convertMilisecondsToStr, convertStrToMilliseconds } from "../helpers.ts";
import { log } from "./log.ts";
import { TIMEZONE_MODE_COUNT } from "./memory.ts";
import { writeTimePeriods } from "./timeZones.ts";
import type { Bus, Controller, ZoneDescription } from "./types.ts";

const DAY_MS = 86_400_000;

/** The normal mode, always. */
export const DEFAULT_MODE_PERIODS = [1, 2].map((number) => ({
  number,
  active: true,
  days: 127,
  from: 0,
  to: DAY_MS - 60_000,
  mode: 0,
}));

/** Writes the zones in which a controller switches its mode by itself, unless it has them already. */
export async function syncModeTimeZones(
  controller: Controller,
  { header, line }: Bus,
): Promise<BasicResponse | undefined> {
  const { info, props } = controller;
  if (!hasModeZones(controller)) return undefined;
  const signature = modePeriodsSignature(props.modePeriods);
  if (signature !== null && signature === controller.modePeriodsSignature)
    return ok("Mode time zones already written");
  const hasTwoBanks = info.flags?.hasTwoBanks === true;
  const written = props.modePeriods
    ? await writeTimePeriods(props.idOnBus, header, hasTwoBanks, props.modePeriods, line, true)
    : failure("ERROR_INVALID_PARAMETER", "Data about mode time zones not found");
  if (isOk(written)) {
    controller.modePeriodsSignature = signature;
    return ok("Write mode time zone done successfully");
  }

  if (written.status === "ERROR_INVALID_PARAMETER") {
    const details = ` MESSAGE: [${written.message}. Set default settings.]`;
    log.console("SYNC_MODE_TIME_ZONES", "MODE_TIME_ZONES_INVALID_DATA", details);
    // The line doesn't wait for the database.
    props.modePeriods = describePeriods(DEFAULT_MODE_PERIODS);
    const { ModePeriods } = controller.services.models;
    log.watch("SYNC_MODE_TIME_ZONES", ModePeriods.createUpdate(props.id, DEFAULT_MODE_PERIODS));
  } else log.fault("SYNC_MODE_TIME_ZONES", written);
  return written;
}

/** Stores new zones. The next visit to the controller writes them. */
export async function updateModeTimeZones(
  controller: Controller,
  periods: readonly Partial<ModePeriod>[] | null | undefined,
): Promise<BasicResponse<undefined>> {
  const { id } = controller.props;
  const result = await attempt(async () => {
    if (!periods) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming parameters");
    if (periods.length > TIMEZONE_MODE_COUNT)
      return failure("ERROR_INVALID_PARAMETER", "Wrong incoming length");
    if (!hasModeZones(controller))
      return failure("ERROR_BAD_COMMAND", `This controller [${id}] does not have block modes`);
    if (!periods.every(fitsMemory)) return failure("ERROR_INVALID_PARAMETER", "Wrong incoming parameters");
    const stored = await store(controller, periods);
    if (!isOk(stored)) throw stored;
    return ok(`Update mode time zones for controller [${id}] done successfully`);
  });
  if (isOk(result))
    log.console("UPDATE_MODE_TIME_ZONES", "UPDATE_MODE_TIME_ZONES_OK", ` CONTROLLER ID: [${id}]`);
  else {
    const key = failureKeys[result.status] ?? "UNEXPTED_ERROR";
    log.console("UPDATE_MODE_TIME_ZONES", key, ` MESSAGE: [${result.message}]`);
  }
  return result;
}

const failureKeys: Partial<Record<BasicResponse["status"], Parameters<typeof log.console>[1]>> = {
  ERROR_INVALID_PARAMETER: "MODE_TIME_ZONES_INVALID_DATA",
  ERROR_BAD_COMMAND: "MODE_TIME_ZONES_ERROR_BAD_COMMAND",
};

/** The zones as they are stored: times in milliseconds since midnight. */
export function getModeTimeZones(controller: Controller): BasicResponse<Partial<ModePeriod>[]> {
  const { modePeriods, serial } = controller.props;
  if (!hasModeZones(controller))
    return failure("ERROR_BAD_COMMAND", `This controller [${serial}] does not have mode time zones`);
  if (modePeriods?.length !== TIMEZONE_MODE_COUNT)
    return failure("ERROR_INVALID_DATA", "Data about mode time zones invalid");
  return ok("Get data about mode time zones done successfully", convertStrToMilliseconds(modePeriods));
}

/** Equal for zones that would be written in the same way. */
export function modePeriodsSignature(zones: readonly ZoneDescription[] | undefined): string | null {
  if (!zones) return null;
  return zones
    .map(({ active, days, from, to, mode }) =>
      [active === true ? (days ?? 0) : 0, from, to, mode ?? 0].join("/"),
    )
    .join("|");
}

/** Stored periods as they are written into controllers. */
export function describePeriods(periods: readonly Partial<ModePeriod>[]): ZoneDescription[] {
  return convertMilisecondsToStr(
    periods.map((period) => ({ ...period, from: period.from ?? 0, to: period.to ?? 0 })),
  );
}

function hasModeZones({ info }: Controller): boolean {
  return info.subFlags?.hasBlockMode === true;
}

async function store(
  controller: Controller,
  periods: readonly Partial<ModePeriod>[],
): Promise<BasicResponse> {
  const { props, services } = controller;
  const stored = await services.models.ModePeriods.createUpdate(props.id, [...periods]);
  if (!isOk(stored)) return stored;
  controller.props.modePeriods = describePeriods(periods);
  controller.modePeriodsSignature = null;
  await services.models.Controller.table.touch({ id: props.id });
  return stored;
}

/** The values go into single bytes of the controller. */
function fitsMemory({ days, from, to, mode }: Partial<ModePeriod>): boolean {
  return isUpTo(127, days) && isUpTo(DAY_MS - 1, from) && isUpTo(DAY_MS - 1, to) && isUpTo(3, mode);
}

function isUpTo(limit: number, value: number | null | undefined): boolean {
  return value == null || (Number.isInteger(value) && value >= 0 && value <= limit);
}
