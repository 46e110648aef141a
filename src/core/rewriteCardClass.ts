import type { Models } from "../models/registry.ts";
import { groupBy } from "../utils/groupBy.ts";
import { unwrap } from "../utils/response.ts";
import { inRounds } from "../utils/rounds.ts";
import type { VantelDeviceMangager } from "./deviceManager.ts";
import { EmployeeLockModeClass } from "./employeeLockModeClass.ts";
import { timeDiff } from "./helpers.ts";
import { ModuleLog } from "./moduleLog.ts";
import { bringCardsToDoors } from "./workersManagment/changedCards.ts";

const REMOVAL_INTERVAL_MS = 10_000;
const RETURN_INTERVAL_MS = 1000;

/** How often to look whether the last door has the cards. It can be off line for days. */
const CHECK_INTERVAL_MS = 60_000;

const log = new ModuleLog("REWRITE_IDENTIFIERS");

/**
 * Takes cards out of the doors when their validity ends or a lock period of their owners begins, and brings them back when
 * that period is over, whatever has ended it.
 */
export class RewriteIdentifierClass {
  readonly stop: () => void;
  private readonly lockModes: EmployeeLockModeClass;
  /** The periods whose cards the doors have to write, and when we looked last whether they have. */
  private readonly returning = new Map<number, number>();

  constructor(
    private readonly models: Models,
    private readonly doors: VantelDeviceMangager["cards"],
  ) {
    this.lockModes = new EmployeeLockModeClass(models);
    const tell = (caught: unknown) => log.reportFault("RECONCILIATION", caught);
    const ends = [
      inRounds(REMOVAL_INTERVAL_MS, () => this.takeOut(), tell),
      inRounds(RETURN_INTERVAL_MS, () => this.bringBack(), tell),
    ];
    this.stop = () => {
      for (const end of ends) end();
    };
  }

  /** The lock periods in the tables are others now. */
  beginAnew(): void {
    this.returning.clear();
  }

  async takeOut(): Promise<void> {
    const { ControllerMemory, EmployeesLockMode } = this.models;
    const now = Date.now();
    const locked = unwrap(await EmployeesLockMode.findLocked(now));
    const slots = unwrap(await ControllerMemory.findEnded(locked, now));
    const cardsOf = groupBy(slots, ({ controllerId }) => controllerId);
    for (const [controllerId, cards] of cardsOf)
      this.doors.takeOut(
        controllerId,
        cards.flatMap(({ identifierId }) => identifierId ?? []),
      );
  }

  async bringBack(): Promise<void> {
    const periods = unwrap(await this.lockModes.getEnded());
    const ids = new Set(periods.map(({ id }) => id));
    // One that has been prolonged since will end again.
    for (const id of this.returning.keys()) if (!ids.has(id)) this.returning.delete(id);

    const ended = periods.filter(({ id }) => !this.returning.has(id));
    // Each by itself: our tables may still tell that a door holds it.
    const cards = await this.models.Identifier.table.ids({
      where: { employeeId: ended.map(({ employeeId }) => employeeId) },
    });
    const changes = cards.map((identifierId) => ({ event: "LOCK_MODE_END", data: { identifierId } }));
    if (changes.length > 0) await bringCardsToDoors(this.models, this.doors, changes);
    for (const { id } of ended) this.returning.set(id, Date.now());

    for (const { id, employeeId } of periods) {
      if (!timeDiff(Date.now(), this.returning.get(id) ?? 0, CHECK_INTERVAL_MS)) continue;
      this.returning.set(id, Date.now());
      if (await this.isAwaited(employeeId)) continue;
      unwrap(await this.lockModes.commitRewrite(id));
      this.returning.delete(id);
    }
  }

  /** Whether some door still has to write a card of this person. */
  private async isAwaited(employeeId: number): Promise<boolean> {
    const { ControllerAction, Identifier } = this.models;
    const identifierId = await Identifier.table.ids({ where: { employeeId } });
    return (await ControllerAction.table.count({ identifierId })) > 0;
  }
}
