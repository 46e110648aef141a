import { LANG_FILE } from "../../runtime/language.ts";

/** Three digits before the point at most: from 1000 on the next unit is used. */
export function formatSize(bytes: number): string {
  const units = Object.values(LANG_FILE.sizeFile);
  let size = bytes;
  let unit = 0;
  for (; size >= 1000 && unit < units.length - 1; unit++) size /= 1024;
  return `${size.toFixed(2)} ${units[unit]}`;
}
