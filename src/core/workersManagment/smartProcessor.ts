import type { Models } from "../../models/registry.ts";
import type { ChangeSubject, WaitingChange } from "../../models/waitingAccessChange.ts";
import { attempt, type BasicResponse, isOk, ok } from "../../utils/response.ts";
import { inRounds } from "../../utils/rounds.ts";
import { Turns } from "../../utils/turns.ts";
import { setting } from "../settings.ts";
import { bringCardsToDoors } from "./changedCards.ts";
import { bringHoursToDoors } from "./changedHours.ts";
import { log } from "./log.ts";
import type { Doors } from "./types.ts";

/** Changes are gathered for so long. */
const SMART_CONSOLIDATION_PERIOD_MS = 1000;

/** A change that has failed so often while the database works fails for its own sake. */
const MOST_ATTEMPTS = 3;

export interface Change {
  event: string;
  data: ChangeSubject;
}

/**
 * Carries single changes of cards, rules and hours to the controllers that they concern. A change waits in a table until
 * the controllers have it to do, so that the end of the server can't lose it.
 */
export class SmartProcessorClass {
  readonly stop: () => void;
  private readonly unstored: Change[] = [];
  private readonly turns = new Turns();
  /** Whether the table may hold some: the last process can have left them. */
  private isWaiting = true;
  private failedAttempts = 0;

  constructor(
    private readonly models: Models,
    private readonly doors: Doors,
  ) {
    this.stop = inRounds(
      SMART_CONSOLIDATION_PERIOD_MS,
      () => this.consolidationHandler(),
      (caught) => log.fault("CONSOLIDATION_HANDLER", caught),
    );
  }

  eventHandler(changes: readonly Change[]): void {
    for (const change of changes) this.unstored.push(change);
    log.watch("EVENT_HANDLER", this.store());
  }

  /** Those that come while others are being stored go together. */
  private store(): Promise<void> {
    return this.turns.take("store", async () => {
      const changes = this.unstored.slice();
      if (changes.length === 0) return;
      await this.models.WaitingAccessChange.table.insertAll(changes);
      this.unstored.splice(0, changes.length);
      this.isWaiting = true;
    });
  }

  private async consolidationHandler(): Promise<void> {
    await this.store();
    if (!this.isWaiting) return;
    this.isWaiting = false;
    const done = await attempt(() => this.workOff());
    if (!isOk(done)) this.isWaiting = true;
  }

  /** Fails when some of what waits is left. */
  private async workOff(): Promise<BasicResponse> {
    const changes = await this.models.WaitingAccessChange.table.findAll();
    if (changes.length === 0) return ok("Nothing has changed");
    log.console("CONSOLIDATION_HANDLER", "CONSOLIDATION_START_INFO");
    if (isOk(await this.carryOut(changes))) await this.forget(changes);
    // One of them can fail for its own sake, and must not hold up the others.
    else
      for (const change of changes) {
        const done = await this.carryOut([change]);
        if (!isOk(done) && ++this.failedAttempts < MOST_ATTEMPTS) return done;
        this.failedAttempts = 0;
        await this.forget([change]);
      }
    log.console("CONSOLIDATION_HANDLER", "CONSOLIDATION_END_INFO");
    return ok("Consolidation process completed");
  }

  private async carryOut(changes: readonly WaitingChange[]): Promise<BasicResponse> {
    const done = await attempt(async () => {
      if (setting("auto_sync_identifiers") === true)
        await bringCardsToDoors(this.models, this.doors, changes);
      if (setting("auto_sync_time_zone") === true) await bringHoursToDoors(this.models, this.doors, changes);
      return ok("The controllers have it to do");
    });
    if (!isOk(done)) log.console("SMART_HANDLER", "SMART_HANLER_WARN", ` MESSAGE: [${done}]`);
    return done;
  }

  private async forget(changes: readonly WaitingChange[]): Promise<void> {
    await this.models.WaitingAccessChange.table.delete({ id: changes.map(({ id }) => id) });
  }
}
