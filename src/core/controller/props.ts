import type { ControllerRow } from "../../models/controller.ts";
import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, failure, ok } from "../../utils/response.ts";
import { setting } from "../settings.ts";
import { ControllerMode } from "../vantelTypes.ts";
import { log } from "./log.ts";
import { ControllerModes, type ModeValues } from "./modes.ts";
import type { ZoneDescription } from "./types.ts";
import { utcTimeZoneClass } from "./utcTimeZone.ts";

/** The row of a controller, or as much of one as a scan tells. */
export interface ControllerFields extends Partial<Omit<ControllerRow, "id" | "serial" | "idOnBus">> {
  id: number;
  idOnBus?: number | null;
  serial: string | number | null;
  inSystem: boolean;
  modePeriods?: ZoneDescription[];
}

type Settings = Pick<
  ControllerRow,
  "name" | "desc" | "inverseDirection" | "activeGeneralTime" | "utcTimeZoneId"
>;

type StoredModes = Pick<ModeValues, "blockMode" | "fireMode" | "securMode">;

/** The stored properties of a controller. */
export class ControllerProps {
  /** The id of its row. One that a scan has found has a temporary one. */
  readonly id: number;
  state: string | null | undefined;
  name: string | null | undefined;
  desc: string | null | undefined;
  readonly serial: string | number | null;
  /** Its address on the bus, once a scan has found it. */
  idOnBus: number | null;
  readonly converterId: number | undefined;
  readonly type: string | undefined;
  readonly inSystem: boolean;
  inverseDirection: boolean;
  /** Journal records read since the controller was loaded. */
  eventQty = 0;
  /** Its clock follows the site's time zone. */
  activeGeneralTime: boolean;
  readEventPointer: number | null;
  readonly modes: ControllerModes;
  readonly utcTimeZone: utcTimeZoneClass;
  /** The times of day at which it switches its mode; none when no list of them is known. */
  modePeriods: ZoneDescription[] | undefined;

  constructor(
    fields: ControllerFields,
    private readonly models: Models,
  ) {
    this.utcTimeZone = new utcTimeZoneClass(models);
    this.utcTimeZone.id = fields.utcTimeZoneId || 1;
    const { blockMode, fireMode, securMode } = fields;
    this.id = fields.id;
    this.state = fields.state;
    this.name = fields.name;
    this.desc = fields.desc;
    this.serial = fields.serial;
    this.idOnBus = fields.idOnBus ?? null;
    this.converterId = fields.converterId;
    this.type = fields.type;
    this.inSystem = fields.inSystem;
    this.inverseDirection = fields.inverseDirection ?? false;
    this.activeGeneralTime = fields.activeGeneralTime ?? true;
    this.readEventPointer = fields.readEventPointer ?? null;
    this.modes = new ControllerModes({ blockMode, fireMode, securMode });
    this.modePeriods = fields.modePeriods;
  }

  /** What the device is known by, also when its row has another id: after a load, or when its line was added anew. */
  get device(): string {
    return this.serial === null ? `id ${this.id}` : deviceWith(this.serial);
  }

  /** Takes over the row as it is now. Runs that have begun before go on with this object. */
  renew(row: ControllerRow): void {
    const { state, name, desc, inverseDirection, activeGeneralTime } = row;
    Object.assign(this, { state, name, desc, inverseDirection, activeGeneralTime });
    const { blockMode, fireMode, securMode, utcTimeZoneId } = row;
    this.modes.update({ blockMode, fireMode, securMode });
    this.utcTimeZone.id = utcTimeZoneId || 1;
  }

  /** Stores what the operator has changed. */
  set(settings: Partial<Settings>, modes?: StoredModes): Promise<BasicResponse<undefined>> {
    return attempt(
      async () => {
        if (modes) await this.updateModes(modes);
        const { name, desc, inverseDirection, activeGeneralTime, utcTimeZoneId } = settings;
        const columns = { name, desc, inverseDirection, activeGeneralTime, utcTimeZoneId };
        const { status, message } = await this.models.Controller.setGlobalProps(this.id, columns);
        if (status !== "OK") return failure(status, message);
        this.name = name === undefined ? this.name : name;
        this.desc = desc === undefined ? this.desc : desc;
        this.inverseDirection = inverseDirection ?? this.inverseDirection;
        this.activeGeneralTime = activeGeneralTime ?? this.activeGeneralTime;
        this.utcTimeZone.id = utcTimeZoneId ?? this.utcTimeZone.id;
        await this.timeZoneCheck();
        return ok(message);
      },
      (error) => {
        log.fault("PRORS_SET", error);
        return failure("UNEXPTED_ERROR", "Somting going wrong");
      },
    );
  }

  /** Takes over the given modes that differ, at once, and then stores them. */
  async updateModes({ blockMode, securMode, fireMode }: StoredModes): Promise<BasicResponse> {
    const changes: StoredModes = {};
    const isOther = blockMode != null && Number(blockMode) !== this.modes.blockMode.code;
    const isWrong = isOther && !ControllerMode.valid(blockMode);
    if (isOther && !isWrong) changes.blockMode = Number(blockMode);
    if (securMode != null) changes.securMode = securMode;
    // Every visit to the controller sets it again.
    if (fireMode != null && Boolean(fireMode) !== Boolean(this.modes.fire)) changes.fireMode = fireMode;

    const result = await this.storeModes(changes);
    if (!isWrong) return result;
    const refusal = { status: "ERROR_INVALID_DATA", message: "Wrong blcok mode", value: blockMode };
    return failure("ERROR_INVALID_PARAMETER", "Some vlaues is wrong.", [refusal, result]);
  }

  private async storeModes(changes: StoredModes): Promise<BasicResponse> {
    if (Object.keys(changes).length === 0) return ok("Modes not changed", changes);
    this.modes.update(changes);
    const { fireMode, securMode, ...columns } = changes;
    const stored = {
      ...columns,
      ...(fireMode != null && { fireMode: Number(Boolean(fireMode)) }),
      ...(securMode != null && { securMode: Number(Boolean(securMode)) }),
    };
    return this.models.Controller.setGlobalProps(this.id, stored, { silent: true });
  }

  /** Lets a controller that follows the site's time zone change with it, and repeats a look-up that failed. */
  async timeZoneCheck(): Promise<void> {
    const isGeneral = this.activeGeneralTime && setting("time_zone_state") === true;
    await this.utcTimeZone.sync(isGeneral ? setting("time_zone_value") : undefined);
  }
}

export function deviceWith(serial: string | number): string {
  return `serial ${serial}`;
}
