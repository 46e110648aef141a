import { test } from "vitest";

/* Rounds that differ by chance. Longer runs are asked for with ROUNDS, and one that has failed is repeated with its SEED. */

const { ROUNDS, SEED = String(Date.now() % 1_000_000) } = process.env;

let state = Number(SEED);

/** A number by chance, the same for the same seed. */
export function below(limit: number): number {
  state = (state + 0x6d2b79f5) | 0;
  let mixed = Math.imul(state ^ (state >>> 15), state | 1);
  mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
  return ((mixed ^ (mixed >>> 14)) >>> 0) % limit;
}

export const pick = <Item>(...items: Item[]): Item => items[below(items.length)] as Item;

/** Each round may take two minutes. */
export function testRounds(name: string, usual: number, round: () => Promise<void>): void {
  const quantity = Number(ROUNDS ?? usual);
  // A second try would have other rounds, and what the first has found would be lost.
  test(name, { retry: 0, timeout: 120_000 * quantity }, async () => {
    for (let number = 1; number <= quantity; number++) {
      const seed = state;
      await round().catch((cause) => {
        throw new Error(`Round ${number} has failed, with SEED=${seed}`, { cause });
      });
    }
  });
}
