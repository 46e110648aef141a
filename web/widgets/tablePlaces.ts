/** Where a record stands in a table, or where one stood that has left. */
export interface Place<Row> {
  row: Row;
  /** The height that is kept free in the place of a record that has left. */
  gap?: number;
}

/** What the table looks like while it is in use. */
interface Scene {
  /** The places that the pointer or the focus is in. */
  pointed: ReadonlySet<number>;
  /** Whether a missing record may just have been sorted to another page. */
  hasOtherPages: boolean;
  heightOf: (place: number) => number;
}

/**
 * Keeps the records where they are, because somebody may be about to click on one. New ones come in the places of those
 * that have left, but never under the pointer, or at the end.
 */
export function keepPlaces<Row>(
  places: readonly Place<Row>[],
  listed: readonly Row[],
  key: (row: Row) => unknown,
  { pointed, hasOtherPages, heightOf }: Scene,
): Place<Row>[] {
  const byKey = new Map(listed.map((row) => [key(row), row]));
  const known = new Set(places.map(({ row }) => key(row)));
  const newcomers = listed.filter((row) => !known.has(key(row)));
  const kept = places.map((place, number): Place<Row> => {
    const row = byKey.get(key(place.row));
    if (row) return { row };
    const isPointed = pointed.has(number);
    if (isPointed && hasOtherPages) return place;
    const newcomer = isPointed ? undefined : newcomers.shift();
    return newcomer ? { row: newcomer } : { row: place.row, gap: place.gap ?? heightOf(number) };
  });
  return [...kept, ...newcomers.map((row) => ({ row }))];
}
