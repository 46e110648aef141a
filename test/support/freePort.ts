import { once } from "node:events";
import { createServer } from "node:net";

/** A port that nobody listens on. The system hands out higher ones itself, so that a server that restarts finds it free again. */
export async function freePort(): Promise<number> {
  const port = 10_000 + Math.floor(Math.random() * 15_000);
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
