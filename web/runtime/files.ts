const PAUSE_MS = 1000;
const LIMIT_MS = 60_000;

/**
 * A file that the page can't do without. Asks until the server has sent all of it, and anew when that takes too long. One that
 * it lacks is empty.
 */
export async function fetchFile(path: string, limitMs = LIMIT_MS): Promise<string> {
  for (;;) {
    try {
      const reply = await fetch(path, { signal: AbortSignal.timeout(limitMs) });
      const text = await reply.text();
      if (reply.status < 500) return reply.ok ? text : "";
    } catch {
      // The connection was lost, perhaps in the middle of the file.
    }
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
}
