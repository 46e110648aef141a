const PAUSE_MS = 1000;

/** A file that the page can't do without. Asks until the server has sent all of it. One that it lacks is empty. */
export async function fetchFile(path: string): Promise<string> {
  for (;;) {
    try {
      const reply = await fetch(path);
      const text = await reply.text();
      if (reply.status < 500) return reply.ok ? text : "";
    } catch {
      // The connection was lost, perhaps in the middle of the file.
    }
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
}
