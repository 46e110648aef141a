/** The addresses of the pages that were built. */
declare const PAGES: readonly string[];
