import type { ControllerRow, NewController } from "../../models/controller.ts";
import type { ModePeriod } from "../../models/modePeriods.ts";
import { wholeNumber } from "../../utils/numbers.ts";
import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { Turns } from "../../utils/turns.ts";
import { ControllerStates } from "../controllersTypes.ts";
import { ModuleLog } from "../moduleLog.ts";
import { setting } from "../settings.ts";
import { temporaryId, withTemporaryId } from "../temporaryIds.ts";
import { Controller } from "./controller.ts";
import { withPassport } from "./passport.ts";
import { hasSerial, mergeScan, type Stranger } from "./scan.ts";
import { readStoredStates, type StoredState } from "./storedState.ts";
import { ControllerConnSt, type ControllerInfo, type ControllerServices, type ScanRecord } from "./types.ts";

const log = new ModuleLog("CONTROLLER_MANAGER");

/** A controller to be stored, with the times of day at which it switches its mode. */
export type AddedController = NewController & { modePeriods?: Partial<ModePeriod>[] };

/** The controllers of one converter: those of the system, and those that a scan has found. */
export class ControllerManager {
  /** All of them by their ids. */
  readonly listMap = new Map<number, Controller>();
  private cursor: IterableIterator<Controller> | undefined;
  /** What the scans have found on the bus as it is connected now. */
  private found: readonly ScanRecord[] = [];
  /** Whatever reads the tables and then changes the list waits for its turn. */
  private readonly turns = new Turns();
  private isStopped = false;

  constructor(
    readonly converterId: number,
    private readonly services: ControllerServices,
  ) {}

  /** Stops all controllers, those too that are still being loaded. */
  stop(): void {
    this.isStopped = true;
    for (const controller of this.listMap.values()) controller.stop();
  }

  /**
   * The next controller to serve; none at the end of a lap. A lap follows the live list: it reaches what is added on
   * the way, and passes over what is removed.
   */
  getNextActiveController(reset = false): Controller | undefined {
    if (reset || !this.cursor) this.cursor = this.listMap.values();
    for (const controller of this.cursor) {
      const { props, status } = controller;
      if (!props.inSystem || (props.idOnBus ?? 0) < 1) continue;
      if (props.state !== ControllerStates.ACTIVE) controller.setDisactiverState();
      else if (status !== ControllerConnSt.SKIPED && status !== ControllerConnSt.WAIT_REPAIR)
        return controller;
    }
    this.cursor = undefined;
    return undefined;
  }

  /** On a new connection another device may sit at each address. */
  leaveBus(): void {
    this.found = [];
    for (const controller of this.listMap.values()) controller.leaveBus();
  }

  /** All but those that were only found, and aren't on the bus as it is connected now. */
  get listed(): Controller[] {
    return [...this.listMap.values()].filter(({ props }) => props.inSystem || props.idOnBus !== null);
  }

  /** The serial numbers of those that are on the bus as it is connected now, whoever's they are. */
  get foundSerials(): string[] {
    return this.found.flatMap(({ passport }) => (isOk(passport) ? String(passport.data.serial) : []));
  }

  /** Loads the stored controllers. One that is in the list already keeps its object. */
  sync(): Promise<BasicResponse> {
    return this.inTurn(
      async () => {
        await this.services.models.ControllerAction.handovers.alone(() => this.load());
        return ok("Sync controllers list done");
      },
      (error) => {
        log.fault("SYNC_CONTROLLERS_LIST", error);
        return failure("ERROR", "Sync controllers list error", (error as Error).message);
      },
    );
  }

  /** Takes over what a scan has found; passports and addresses before anything is awaited. */
  async syncControllerListByScan(found: readonly ScanRecord[]): Promise<void> {
    this.traceSize("previous");
    const isFoundAnew = (old: ScanRecord) => found.some(({ idOnBus }) => idOnBus === old.idOnBus);
    this.found = [...this.found.filter((old) => !isFoundAnew(old)), ...found];
    const strangers = mergeScan([...this.listMap.values()], found);
    await this.countCards();
    if (strangers.length > 0) await this.turns.take("list", () => this.listStrangers(strangers));
    this.traceSize("current");
  }

  /** Stores a controller. One that is stored already comes here from its former converter. */
  add({
    modePeriods,
    ...props
  }: AddedController): Promise<BasicResponse<ControllerRow> & { isNew?: boolean }> {
    return this.inTurn(async () => {
      const { models } = this.services;
      const serial = props.serial && String(props.serial);
      const isNew = !serial || !(await models.Controller.table.findOne({ serial }));
      const utcTimeZoneId = props.utcTimeZoneId ?? (await this.siteZone());
      // What it has from its past has to go, whatever happens next.
      const clearMemory = setting("controller_auto_clear_after_add") === true;
      const added = await models.Controller.add({ ...props, utcTimeZoneId, clearMemory }, this.converterId);
      if (!isOk(added)) return added;
      if (modePeriods) await models.ModePeriods.createUpdate(added.data.id, modePeriods);
      await models.ControllerAction.handovers.alone(() => this.listAdded(added.data));
      return Object.assign(added, { isNew });
    });
  }

  delete(id: unknown, successorId?: number): Promise<BasicResponse> {
    return this.inTurn(async () => {
      const controllerId = wholeNumber(id);
      const deleted = await this.services.models.Controller.delete(controllerId, successorId);
      if (isOk(deleted) && controllerId !== undefined) this.drop(controllerId);
      return deleted;
    });
  }

  /** Forgets controllers that have gone to another converter, or out of the system. */
  release(isGone: (controller: Controller) => boolean): Promise<void> {
    return this.turns.take("list", async () => {
      for (const controller of [...this.listMap.values()])
        if (isGone(controller)) this.drop(controller.props.id);
    });
  }

  private inTurn<T>(...operation: Parameters<typeof attempt<T>>): Promise<BasicResponse<T>> {
    return this.turns.take("list", () => attempt(...operation));
  }

  /** The time of the site, also while its doors don't follow it. Without any zone a clock would be half a day off. */
  private async siteZone(): Promise<number | undefined> {
    const zone = await this.services.models.utcTimeZone.table.findById(setting("time_zone_value") ?? null);
    return zone?.id;
  }

  private async load(): Promise<void> {
    const { models } = this.services;
    const rows = await models.Controller.table.find({ where: { converterId: this.converterId } });
    const ids = rows.map(({ id }) => id);
    const isListed = (id: number) => this.listMap.get(id)?.props.inSystem === true;
    const states = await readStoredStates(
      models,
      ids.filter((id) => !isListed(id)),
    );

    for (const controller of this.listMap.values()) {
      const { id, inSystem } = controller.props;
      const isOver = inSystem ? !ids.includes(id) : rows.some(({ serial }) => hasSerial(controller, serial));
      if (isOver) this.drop(id);
    }
    for (const row of rows) {
      const state = states.get(row.id);
      if (state) this.put(row, null, state);
      else this.listMap.get(row.id)?.renew(row);
    }
    // The scan doesn't wait for the database.
    mergeScan([...this.listMap.values()], this.found);
  }

  /** What the scan has learnt of it is shown at once. */
  private async listAdded(row: ControllerRow): Promise<void> {
    const states = await readStoredStates(this.services.models, [row.id]);
    const listed = [...this.listMap.values()];
    const known = listed.filter((one) => hasSerial(one, row.serial));
    for (const { props } of known) this.drop(props.id);
    // A row fresh from a request may hold a text.
    const address = wholeNumber(row.idOnBus) ?? null;
    const isTaken = listed.some((one) => !known.includes(one) && one.props.idOnBus === address);
    const info = known.find((one) => one.info.flags)?.info;
    const controller = this.put(row, address, states.get(row.id), info);
    if (isTaken) controller.loseAddress();
    await controller.forgetOldFires();
  }

  private async listStrangers(strangers: readonly Stranger[]): Promise<void> {
    const { Controller: model } = this.services.models;
    const stored = await model.table.find({ columns: ["id"], where: withTemporaryId });
    const taken = new Set([...this.listMap.keys(), ...stored.map(({ id }) => id)]);
    // One of them may have been added in the meantime.
    const listed = [...this.listMap.values()];
    for (const { idOnBus, passport } of strangers) {
      const { serial, type } = passport;
      if (listed.some((one) => hasSerial(one, serial))) continue;
      const fields = { id: temporaryId(taken), idOnBus, serial, type, inSystem: false, desc: "" };
      const info = withPassport({ identifiersQtyInMap: 0 }, passport);
      taken.add(fields.id);
      this.place(new Controller(fields, this.services, { info }));
    }
  }

  /** How many cards our tables place in each controller. */
  private async countCards(): Promise<void> {
    const stored = [...this.listMap.values()].filter(({ props }) => props.inSystem);
    const where = { controllerId: stored.map(({ props }) => props.id) };
    const groups = await this.services.models.ControllerMemory.table.groups(["controllerId"], where);
    const quantities = new Map(groups.map(({ controllerId, quantity }) => [controllerId, quantity]));
    for (const { info, props } of stored) info.identifiersQtyInMap = quantities.get(props.id) ?? 0;
  }

  private put(
    row: ControllerRow,
    idOnBus: number | null,
    { modePeriods, ...state }: Partial<StoredState> = {},
    info?: ControllerInfo,
  ): Controller {
    const fields = { ...row, idOnBus, modePeriods, inSystem: true };
    const formerAddress = wholeNumber(row.idOnBus);
    return this.place(
      new Controller(fields, this.services, { ...state, formerAddress, info, clearFlag: row }),
    );
  }

  private place(controller: Controller): Controller {
    const { id } = controller.props;
    this.listMap.get(id)?.stop();
    this.listMap.set(id, controller);
    if (this.isStopped) controller.stop();
    return controller;
  }

  private drop(id: number): void {
    this.listMap.get(id)?.stop();
    this.listMap.delete(id);
  }

  private traceSize(which: "previous" | "current"): void {
    log.trace(
      "SYNC_LIST_BY_SCAN",
      "CREATE_CONTROLLER_LIST_INFO",
      () => ` converterID: [${this.converterId}], ${which} list size: [${this.listMap.size}]`,
    );
  }
}
