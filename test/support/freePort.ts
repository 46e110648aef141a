import { once } from "node:events";
import { createServer } from "node:net";

/** A port that nobody listens on. The system hands out higher ones itself, so that a server that restarts finds it free again. */
export async function freePort(): Promise<number> {
  // Browsers refuse some ports, of which 10080 is the highest, and so does `fetch`.
  const port = 10_081 + Math.floor(Math.random() * 15_000);
  const probe = createServer().listen(port, "127.0.0.1");
  const isFree = await once(probe, "listening").then(
    () => true,
    () => false,
  );
  if (!isFree) return freePort();
  probe.close();
  await once(probe, "close");
  return port;
}
