/** Nobody reads on after so many entries of a list. */
export const LONGEST_LIST = 1000;

/** Why nobody out of a file is taken: its first row has other titles than ours, or cells can't be read. */
export type FileFault = { titles: readonly string[] } | { cells: readonly BadCell[] };

export interface BadCell {
  row: number;
  title: string;
  text: string;
}

/** In English, for the journal and for other programs. The pages have texts of their own. */
export function textOfFault(fault: FileFault): string {
  if ("titles" in fault) return `The first row of the sheet must be: ${fault.titles.join()}`;
  return fault.cells.map(({ row, title, text }) => `Row ${row}, ${title}: [${text}]`).join(" ");
}
