import { setTimeout as delay } from "node:timers/promises";
import { unwrap } from "../../utils/response.ts";
import { unlessSilent } from "./banks.ts";
import { countRecords } from "./eventRing.ts";
import { askPointers, planNews } from "./journalNews.ts";
import { giveWayToRemovals } from "./removals.ts";
import type { Bus, Controller } from "./types.ts";

/** In milliseconds. Meanwhile the line belongs to those who read the journal. */
const PAUSE = 500;

/**
 * Waits until our tables have all that was in a controller's journal when it began, its past included: at a busy door there
 * is always something newer. The journal itself is read between our visits, as it always is. Interrupted, it goes on where
 * it was.
 */
export class JournalImport {
  private created = 0;
  /** Where our tables had got to; none when they lacked the past. */
  private readFrom: number | undefined;
  private storedBefore: number | undefined;
  private begin = 0;

  async goOn(controller: Controller, bus: Bus, onProgress: (done: number, total: number) => void) {
    const { info, journal, props, services } = controller;
    const count = () => services.models.ControllerEvent.table.count({ controller_id: props.id });
    if (this.storedBefore === undefined) {
      this.storedBefore = await count();
      if (journal.lacksPast) journal.readPast();
      else this.readFrom = info.readEventPointer;
      this.begin = performance.now();
    }
    let total = 0;
    for (
      let left = await countMissing(controller, bus);
      left > 0 && journal.completeAt <= this.begin;
      left = await countMissing(controller, bus)
    ) {
      total = Math.max(total, left);
      onProgress(total - left, total);
      await delay(PAUSE);
      giveWayToRemovals(controller);
    }
    await journal.store.work;
    this.created = (await count()) - this.storedBefore;
  }

  toString(): string {
    return `CREATED: [${this.created}] FROM: [${this.readFrom ?? "RING"}]`;
  }
}

/** How many records of a controller our tables don't have yet. */
export async function countMissing(controller: Controller, bus: Bus): Promise<number> {
  const { journal } = controller;
  const { writeEventPointer } = unwrap(unlessSilent(controller, await askPointers(controller, bus)));
  await journal.store.work;
  const isHome = writeEventPointer === controller.info.writeEventPointer && journal.unprepared.length === 0;
  return isHome && !journal.wasAway ? 0 : countRecords(planNews(controller, writeEventPointer)) || 1;
}
