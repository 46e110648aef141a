/** What one benchmark measured, and the most that it may be. */
export interface Figure {
  name: string;
  value: number;
  limit: number;
  unit: string;
}

export function median(values: number[]): number {
  const sorted = values.toSorted((a, b) => a - b);
  return sorted[Math.floor(sorted.length / 2)] as number;
}
