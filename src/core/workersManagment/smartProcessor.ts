import type { Models } from "../../models/registry.ts";
import type { WaitingChange } from "../../models/waitingAccessChange.ts";
import { attempt, type BasicResponse, isOk, ok } from "../../utils/response.ts";
import { inRounds } from "../../utils/rounds.ts";
import { setting } from "../settings.ts";
import { bringCardsToDoors } from "./changedCards.ts";
import { bringHoursToDoors } from "./changedHours.ts";
import { log } from "./log.ts";
import type { Change, Doors } from "./types.ts";

/** Changes are gathered for so long. */
const SMART_CONSOLIDATION_PERIOD_MS = 1000;

/**
 * Carries single changes of cards, rules and hours to the controllers that they concern. A change waits in a table until
 * the controllers have it to do, so that the end of the server can't lose it.
 */
export class SmartProcessorClass {
  readonly stop: () => void;
  /** Whether the table may hold some: the last process can have left them. */
  private isWaiting = true;
  /** Those that are tried again one by one, so that what fails for its own sake holds up nobody else. */
  private readonly failed = new Set<number>();

  constructor(
    private readonly models: Models,
    private readonly doors: Doors,
  ) {
    this.stop = inRounds(
      SMART_CONSOLIDATION_PERIOD_MS,
      () => this.consolidationHandler(),
      (caught) => log.reportFault("CONSOLIDATION_HANDLER", caught),
    );
  }

  /** There is something in the table. */
  wake(): void {
    this.isWaiting = true;
  }

  /** Changes that nobody has made just now: a card has become valid, or the doors hold what they shouldn't. */
  async eventHandler(changes: readonly Change[]): Promise<void> {
    await this.models.WaitingAccessChange.table.insertAll(changes);
    this.wake();
  }

  private async consolidationHandler(): Promise<void> {
    if (!this.isWaiting) return;
    this.isWaiting = false;
    const done = await attempt(() => this.workOff());
    if (isOk(done)) return;
    this.isWaiting = true;
    throw done;
  }

  /** Fails when some of what waits is left. */
  private async workOff(): Promise<BasicResponse> {
    const changes = await this.models.WaitingAccessChange.table.findAll();
    if (changes.length === 0) return ok("Nothing has changed");
    const isAlone = ({ id }: WaitingChange) => this.failed.has(id);
    const together = changes.filter((change) => !isAlone(change));
    if (together.length > 0) log.console("CONSOLIDATION_HANDLER", "CONSOLIDATION_START_INFO");
    let result: BasicResponse = ok("Consolidation process completed");
    for (const some of [together, ...changes.filter(isAlone).map((change) => [change])]) {
      const done = await this.carryOut(some);
      if (isOk(done)) await this.forget(some);
      else {
        for (const { id } of some) this.failed.add(id);
        result = done;
      }
    }
    if (isOk(result)) log.console("CONSOLIDATION_HANDLER", "CONSOLIDATION_END_INFO");
    return result;
  }

  private carryOut(changes: readonly WaitingChange[]): Promise<BasicResponse> {
    return attempt(async () => {
      if (setting("auto_sync_identifiers") === true)
        await bringCardsToDoors(this.models, this.doors, changes);
      if (setting("auto_sync_time_zone") === true) await bringHoursToDoors(this.models, this.doors, changes);
      return ok("The controllers have it to do");
    });
  }

  private async forget(changes: readonly WaitingChange[]): Promise<void> {
    const ids = changes.map(({ id }) => id);
    await this.models.WaitingAccessChange.table.delete({ id: ids });
    for (const id of ids) this.failed.delete(id);
  }
}
