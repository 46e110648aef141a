import type { Models } from "../../models/registry.ts";
import type { WaitingChange } from "../../models/waitingAccessChange.ts";
import { RecurringFailures } from "../../utils/recurringFailures.ts";
import { attempt, type BasicResponse, isOk, ok } from "../../utils/response.ts";
import { inRounds } from "../../utils/rounds.ts";
import { setting } from "../settings.ts";
import { bringCardsToDoors, untilOurTurn } from "./changedCards.ts";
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
  /** Those that are being carried out. What comes meanwhile doesn't wait for their end: that can take minutes. */
  private readonly underWay = new Set<number>();
  private readonly failures = new RecurringFailures();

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
    // Meanwhile others are gathered: many small batches would only wait for each other.
    await untilOurTurn(this.models);
    this.isWaiting = false;
    const read = await attempt(async () =>
      ok("What waits", await this.models.WaitingAccessChange.table.findAll()),
    );
    if (!isOk(read)) {
      this.isWaiting = true;
      throw read;
    }
    const changes = read.data.filter(({ id }) => !this.underWay.has(id));
    if (changes.length > 0) log.watch("CONSOLIDATION_HANDLER", this.workOff(changes));
  }

  /** What fails is tried again in the next round. */
  private async workOff(changes: readonly WaitingChange[]): Promise<void> {
    for (const { id } of changes) this.underWay.add(id);
    const isAlone = ({ id }: WaitingChange) => this.failed.has(id);
    const together = changes.filter((change) => !isAlone(change));
    if (together.length > 0) log.console("CONSOLIDATION_HANDLER", "CONSOLIDATION_START_INFO");
    let failure: BasicResponse | undefined;
    for (const some of [together, ...changes.filter(isAlone).map((change) => [change])]) {
      const done = await this.carryOut(some);
      if (!isOk(done)) {
        for (const { id } of some) this.failed.add(id);
        failure = done;
      }
      for (const { id } of some) this.underWay.delete(id);
    }
    if (!failure) {
      this.failures.end("changes");
      log.console("CONSOLIDATION_HANDLER", "CONSOLIDATION_END_INFO");
      return;
    }
    this.isWaiting = true;
    if (this.failures.isNews("changes", String(failure))) log.reportFault("CONSOLIDATION_HANDLER", failure);
  }

  private carryOut(changes: readonly WaitingChange[]): Promise<BasicResponse> {
    return attempt(async () => {
      if (setting("auto_sync_identifiers") === true)
        await bringCardsToDoors(this.models, this.doors, changes);
      if (setting("auto_sync_time_zone") === true) await bringHoursToDoors(this.models, this.doors, changes);
      await this.forget(changes);
      return ok("The controllers have it to do");
    });
  }

  private async forget(changes: readonly WaitingChange[]): Promise<void> {
    const ids = changes.map(({ id }) => id);
    await this.models.WaitingAccessChange.table.delete({ id: ids });
    for (const id of ids) this.failed.delete(id);
  }
}
