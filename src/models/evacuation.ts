import { boolean, primaryKey, string } from "./database/columns.ts";
import { Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

const columns = {
  id: primaryKey(),
  /** The device, and not its row: that can go and come again while its door stays open. */
  door: string({ required: true }),
  /** The fire is over, and the door hasn't acknowledged that. */
  isOver: boolean({ required: true }),
};

/**
 * The doors that the system has put into evacuation and not taken out of it again. They don't wait for the database: what
 * is known here holds at once, and the table follows. It outlives the end of the server.
 */
export class Evacuation extends Model<typeof columns> {
  static readonly definition = defineTable("Evacuations", columns);

  /** Whether the evacuation of each door is over. */
  private readonly doors = new Map<string, boolean>();
  private readonly unstored = new Set<string>();
  /** When the last fire was ended, by the clock that nobody sets. */
  endedAt: number | undefined;

  /** Takes over what the last process has left. */
  async load(): Promise<void> {
    for (const { door, isOver } of await this.table.findAll()) {
      if (!this.unstored.has(door)) this.doors.set(door, isOver);
      // Of when that was we know only that it was before.
      if (isOver) this.endedAt ??= performance.now();
    }
  }

  /** Whether no door is in evacuation, as far as we know. */
  get isEmpty(): boolean {
    return this.doors.size === 0;
  }

  /** Whether nobody has ended the evacuation of a door. */
  isOn(door: string): boolean {
    return this.doors.get(door) === false;
  }

  /** Whether a door has yet to hear of the end. */
  isOver(door: string): boolean {
    return this.doors.get(door) === true;
  }

  begin(doors: Iterable<string>): void {
    for (const door of doors) this.set(door, false);
  }

  /** Ends the evacuation of these doors and of all that are known here, wherever they are now. */
  end(doors: Iterable<string> = []): void {
    this.endedAt = performance.now();
    for (const door of [...this.doors.keys(), ...doors]) this.set(door, true);
  }

  /** Another device can have got the commands that were meant for a door. It has to hear of the end, too. */
  share(door: string, other: string): void {
    const isOver = this.doors.get(door);
    // The end of an earlier fire doesn't end the one at hand.
    if (isOver === undefined || (isOver && this.isOn(other))) return;
    this.set(other, isOver);
  }

  /** A door has heard of the end, unless another fire has begun since. */
  acknowledgeEnd(door: string): void {
    if (this.isOver(door)) this.set(door, undefined);
  }

  /** Brings into the table what has changed. What fails is left for the next time. */
  store(): Promise<void> {
    return this.inTurn("store", async () => {
      const changed = [...this.unstored];
      if (changed.length === 0) return;
      this.unstored.clear();
      const rows = changed.flatMap((door) => {
        const isOver = this.doors.get(door);
        return isOver === undefined ? [] : [{ door, isOver }];
      });
      try {
        await this.table.connection.transaction(async () => {
          await this.table.delete({ door: changed });
          await this.table.insertAll(rows);
        });
      } catch (error) {
        for (const door of changed) this.unstored.add(door);
        throw error;
      }
    });
  }

  private set(door: string, isOver: boolean | undefined): void {
    if (this.doors.get(door) === isOver) return;
    if (isOver === undefined) this.doors.delete(door);
    else this.doors.set(door, isOver);
    this.unstored.add(door);
  }
}
