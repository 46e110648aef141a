const STORE = "passagesBeginValues";

/** How many people were in each zone when a period began. */
type Values = Record<string, number>;

/** The values by the start of their period. */
let stored: Record<string, Values> = read();

/** The values of one period. The object is the same until everything is cleared. */
export function beginValues(fromDate: number): Values {
  stored[fromDate] ??= {};
  return stored[fromDate];
}

export function setBeginValue(fromDate: number, zone: string, value: number): void {
  beginValues(fromDate)[zone] = value;
  try {
    localStorage.setItem(STORE, JSON.stringify(stored));
  } catch {
    // Without a storage they last as long as the page.
  }
}

export function clearBeginValues(): void {
  stored = {};
  localStorage.removeItem(STORE);
}

function read(): Record<string, Values> {
  try {
    const values: unknown = JSON.parse(localStorage.getItem(STORE) ?? "{}");
    return typeof values === "object" && !Array.isArray(values) ? ((values as typeof stored) ?? {}) : {};
  } catch {
    return {};
  }
}
