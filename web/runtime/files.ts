const PAUSE_MS = 1000;

/** A file that the page can't do without. Asks until the server answers. */
export async function fetchFile(path: string): Promise<Response> {
  for (;;) {
    const reply = await fetch(path).catch(() => undefined);
    if (reply) return reply;
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
}
