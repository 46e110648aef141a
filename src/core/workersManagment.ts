import type { Models } from "../models/registry.ts";
import { RecurringFailures } from "../utils/recurringFailures.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../utils/response.ts";
import { inRounds } from "../utils/rounds.ts";
import { Turns } from "../utils/turns.ts";
import { unhurried } from "../utils/unhurried.ts";
import type { Card, MakeCardList, SyncOrigin } from "./controllerClass.ts";
import { timeDiff } from "./helpers.ts";
import { setting } from "./settings.ts";
import {
  readWorkers,
  readZones,
  type WorkersAccess,
  type Zones,
  zoneCards,
} from "./workersManagment/accessMaps.ts";
import { log } from "./workersManagment/log.ts";
import { listenToModels } from "./workersManagment/modelEvents.ts";
import { findBegun, findOutdated } from "./workersManagment/outdatedCards.ts";
import { SmartProcessorClass } from "./workersManagment/smartProcessor.ts";
import type { Doors } from "./workersManagment/types.ts";

export type { WorkerAccess } from "./workersManagment/accessMaps.ts";
export { SmartProcessorClass };

/** So long nothing has to change before the rules are built anew. */
const AUTO_BUILD_DELAY_MS = 3000;

/** All cards are written no more often by themselves, whatever the settings say. */
const AUTO_SYNC_DELAY_MS = 60_000;

/** How often cards are looked for whose time has come. A visitor who got one stands at the door by then. */
const LOOK_INTERVAL_MS = 10_000;

const BY_ITSELF: SyncOrigin = { mode: "AUTO", user: "core" };

/** Works out who may enter where, and has the controllers know it. */
export class WorkersMangementHandlerClass {
  /** Everybody's access, and the zones, as the last build has found them. Each build makes new ones. */
  workersAccessRulesMap: WorkersAccess = new Map();
  entitiesMap: Zones = new Map();

  private buildStatus: "INVOKE_BUILD" | "BUILDING" | "BUILDED" | "BUILD_ERROR" = "INVOKE_BUILD";
  private lastChange = 0;
  private lastSync = 0;
  private lastLook: number | undefined;
  private readonly builds = new Turns();
  private readonly failures = new RecurringFailures();
  private readonly smartProcessor: SmartProcessorClass;
  private readonly ends: (() => void)[];

  constructor(
    private readonly models: Models,
    private readonly doors: Doors,
  ) {
    const smartProcessor = new SmartProcessorClass(models, doors);
    this.smartProcessor = smartProcessor;
    const every = (pauseMs: number, subModule: string, work: () => Promise<void>) =>
      inRounds(pauseMs, work, (failure) => log.fault(subModule, failure));
    this.ends = [
      () => smartProcessor.stop(),
      listenToModels(models, {
        onRecord: () => this.invokeBuild(),
        onAccess: () => {
          this.invokeBuild();
          smartProcessor.wake();
        },
      }),
      every(1000, "AUTO_BUILD_HANDLER", () => this.autoBuildHandler()),
      every(6000, "AUTO_SYNC_HANDLER", () => this.autoSyncHandler()),
      every(1000, "LOOK_FOR_CARDS", () => this.lookForCards()),
    ];
    doors.repeatPushes(this.makeCardList);
  }

  stop(): void {
    for (const end of this.ends) end();
  }

  /** Works everything out anew and, with `force`, has all controllers write all their cards. */
  build(force = false, origin = BY_ITSELF): Promise<BasicResponse> {
    return this.builds.take("build", async () => {
      const built = await this.readMaps();
      if (!isOk(built) || !force) return built;
      const zones = [...this.entitiesMap.values()];
      return this.push(
        zones.flatMap(({ controllers }) => controllers.map(({ id }) => id)),
        origin,
      );
    });
  }

  /**
   * Has these controllers, or all that serve a zone, write all their cards, as the tables have them by then. An OK means that
   * the end of the server can't lose the request. How it ends, the logs tell.
   */
  syncIdentifiers(origin: SyncOrigin, controllerIds?: readonly number[]): Promise<BasicResponse> {
    log.journal("SYNC_IDENTIFIERS", "APPLY_MAP_TO_ENTITIES_STATUS", " [START]");
    const { ControllerAction, RequestedCardWrite } = this.models;
    return ControllerAction.handovers.together(async () => {
      const stored = await RequestedCardWrite.askInZones(origin, controllerIds);
      if (!isOk(stored)) {
        log.reportFault("SYNC_IDENTIFIERS", stored);
        return stored;
      }
      this.invokeBuild();
      return this.push(stored.data, origin);
    });
  }

  /** Each makes its list when it begins, and begins anew while that fails. */
  private push(controllerIds: readonly number[], origin: SyncOrigin): BasicResponse<undefined> {
    const controllers = controllerIds.map((id) => ({ id }));
    const pushed = this.doors.invokePushIdentifiersToControllers(controllers, this.makeCardList, origin);
    log.console("APPLY_EMPLOYEES_RULES_ENTITIES", "APPLY_MAP_TO_ENTITIES_STATUS", status(pushed));
    return pushed;
  }

  /** The cards of each zone in which anybody has a rule. All of them at once could fill the memory. */
  async workersRulesInEntities(): Promise<Generator<{ id: number; identifiers: Generator<Card> }>> {
    const workers = this.workersAccessRulesMap;
    const zones = new Set<number>();
    for await (const { accessRules } of unhurried(workers.values()))
      for (const id of accessRules.keys()) zones.add(id);
    return cardsOfZones(workers, zones);
  }

  /** Writes that begin one after another share a build as long as nothing changes. */
  private readonly makeCardList: MakeCardList = (controllerId) =>
    attempt(async () => {
      // Before the maps, so that these know its zone.
      const controller = await this.models.Controller.table.findById(controllerId);
      if (!controller?.entityId && !controller?.clearMemory)
        return failure("ERROR_NOT_FOUND", "The controller belongs to no zone");
      unwrap(await this.bringUpToDate());
      const { workersAccessRulesMap: workers, entitiesMap: zones } = this;
      const zone = zones.get(controller.entityId ?? 0);
      const cards: Card[] = [];
      if (zone) for await (const card of unhurried(zoneCards(workers, zone.id))) cards.push(card);
      return ok("The cards of the zone", cards);
    });

  private bringUpToDate(): Promise<BasicResponse> {
    return this.builds.take("build", async () =>
      this.buildStatus === "BUILDED" ? ok("Nothing has changed") : this.readMaps(),
    );
  }

  /** When something can't be read, both maps stay. */
  private async readMaps(): Promise<BasicResponse> {
    this.buildStatus = "BUILDING";
    const built = await attempt(async () => {
      log.console("BUILD", "BUILD_ENTITIES_MAP_STATUS", " [START]");
      const zones = await readZones(this.models);
      log.console("BUILD", "BUILD_EMPLOYEES_RULES_STATUS", " [START]");
      const workers = await readWorkers(this.models, zones);
      this.entitiesMap = zones;
      this.workersAccessRulesMap = workers;
      return ok("Apply Workers Rules In Entities done succesfully.");
    });
    log.console("BUILD", "BUILD_EMPLOYEES_RULES_STATUS", status(built));
    if (isOk(built)) this.failures.end("build");
    else if (this.failures.isNews("build", String(built))) log.reportFault("BUILD", built);
    // What has changed meanwhile may be missing.
    if (this.buildStatus === "BUILDING") this.buildStatus = isOk(built) ? "BUILDED" : "BUILD_ERROR";
    return built;
  }

  /** The maps are out of date. Whoever needs them next has them built anew. */
  invokeBuild(): void {
    this.buildStatus = "INVOKE_BUILD";
    this.lastChange = Date.now();
  }

  private async autoBuildHandler(): Promise<void> {
    const isDue =
      this.buildStatus === "INVOKE_BUILD" && timeDiff(Date.now(), this.lastChange, AUTO_BUILD_DELAY_MS);
    if (!isDue || setting("auto_build_access_rule") !== true) return;
    log.report("AUTO_BUILD_HANDLER", "AUTO_BUILD_EVENT_STATUS", " [START]");
    const built = await this.build();
    log.report("AUTO_BUILD_HANDLER", "AUTO_BUILD_EVENT_STATUS", ` [${built.status}]`);
  }

  private async autoSyncHandler(): Promise<void> {
    const period = Math.max(setting("access_mngr_auto_upd_period") ?? 0, AUTO_SYNC_DELAY_MS);
    const isDue = timeDiff(Date.now(), this.lastSync, period);
    if (!isDue || setting("access_mngr_auto_upd_state") !== true) return;
    log.report("AUTO_SYNC_HANDLER", "AUTO_BUILD_EVENT_STATUS", " [START]");
    const built = await this.build(true);
    this.lastSync = Date.now();
    log.console("AUTO_SYNC_HANDLER", "AUTO_SYNC_MANAGER_STATUS", ` [${built.status}]`);
  }

  /** Finds cards that the doors should hold otherwise although no event has told of them. */
  private async lookForCards(): Promise<void> {
    const now = Date.now();
    if (this.lastLook === undefined) {
      unwrap(await this.bringUpToDate());
      const { workersAccessRulesMap: workers, entitiesMap: zones } = this;
      await this.smartProcessor.eventHandler(await findOutdated(this.models, workers, zones));
    } else if (timeDiff(now, this.lastLook, LOOK_INTERVAL_MS))
      await this.smartProcessor.eventHandler(await findBegun(this.models, this.lastLook, now));
    else return;
    this.lastLook = now;
  }
}

function* cardsOfZones(workers: WorkersAccess, zones: Iterable<number>) {
  for (const id of zones) yield { id, identifiers: zoneCards(workers, id) };
}

function status(result: BasicResponse): string {
  return ` STATUS: [${result.status}]`;
}
