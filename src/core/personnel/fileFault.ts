/** Nobody reads on after so many entries of a list. */
export const LONGEST_LIST = 1000;

/**
 * Why nobody out of a sheet is taken: it must have another encoding, or other titles in its first row, or it has cells that
 * can't be read.
 */
export type FileFault = { encoding: string } | { titles: readonly string[] } | { cells: readonly BadCell[] };

export interface BadCell {
  row: number;
  title: string;
  text: string;
}

/** The text is English, for the journal and for other programs. The pages have texts of their own. */
export function textOfFault(fault: FileFault): string {
  if ("encoding" in fault) return `The sheet must be encoded in ${fault.encoding}`;
  if ("titles" in fault) return `The first row of the sheet must be: ${fault.titles.join()}`;
  return fault.cells.map(({ row, title, text }) => `Row ${row}, ${title}: [${text}]`).join(" ");
}
