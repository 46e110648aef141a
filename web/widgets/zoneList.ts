const ARROW_WIDTH = 20;
const SNAP_MS = 800;

let pen: CanvasRenderingContext2D | null = null;

/** Cuts the texts of the options to the width of their list; the whole text becomes the hint. */
export function FitSelectOptionsText(list: HTMLSelectElement | null | undefined): void {
  if (!list?.clientWidth) return;
  pen ??= document.createElement("canvas").getContext("2d");
  const { font, paddingLeft, paddingRight } = getComputedStyle(list);
  if (!pen) return;
  pen.font = font;
  const measure = pen.measureText.bind(pen);
  const room =
    list.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight) - ARROW_WIDTH;
  for (const option of list.options) {
    const { fullText } = option.dataset;
    if (!fullText) continue;
    option.textContent = cut(fullText, (text) => measure(text).width <= room);
    option.title = fullText;
  }
}

/** The longest beginning that fits with "..." behind it, unless the whole text does. */
export function cut(text: string, fits: (text: string) => boolean): string {
  if (fits(text)) return text;
  let low = 0;
  let high = text.length;
  while (low < high) {
    const middle = Math.ceil((low + high) / 2);
    if (fits(`${text.slice(0, middle)}...`)) low = middle;
    else high = middle - 1;
  }
  return `${text.slice(0, low).trimEnd()}...`;
}

const watched = new WeakSet<Element>();

/** Gives a list of zones its rows. What the user drags it to is snapped to whole rows and kept under the key. */
export function ApplyObjectListRows(list: HTMLSelectElement | null | undefined, key: string): void {
  if (!list) return;
  list.style.height = "";
  list.size = Math.max(defaultRows(list), storedRows(key));
  if (watched.has(list) || !("ResizeObserver" in window)) return;
  watched.add(list);
  let timer = 0;
  const snap = () => {
    clearTimeout(timer);
    timer = 0;
    const dragged = list.style.height ? list.offsetHeight : 0;
    list.style.height = "";
    const rows = dragged && draggedRows(list, dragged);
    if (!rows) return;
    list.size = Math.max(defaultRows(list), rows);
    store(key, list.size);
  };
  new ResizeObserver(() => {
    if (!list.style.height) return;
    clearTimeout(timer);
    timer = window.setTimeout(snap, SNAP_MS);
  }).observe(list);
  document.addEventListener("mouseup", () => timer && snap());
}

export function rowsFor(zones: number): number {
  if (zones <= 10) return 5;
  return zones <= 20 ? 10 : 20;
}

function defaultRows({ options }: HTMLSelectElement): number {
  return rowsFor([...options].filter(({ value }) => value !== "0").length);
}

function draggedRows(list: HTMLSelectElement, dragged: number): number {
  const { size, offsetHeight } = list;
  list.size = size + 1;
  const row = list.offsetHeight - offsetHeight;
  list.size = size;
  return row > 0 ? size + Math.round((dragged - offsetHeight) / row) : 0;
}

function storedRows(key: string): number {
  try {
    return Number.parseInt(localStorage.getItem(key) ?? "", 10) || 0;
  } catch {
    return 0;
  }
}

function store(key: string, rows: number): void {
  try {
    localStorage.setItem(key, String(rows));
  } catch {
    // A browser that keeps nothing shows the default again.
  }
}
