import { setTimeout as delay } from "node:timers/promises";
import { Log } from "../utils/logger.ts";
import { isBuildRun, runtimeDir } from "../utils/runtimeDir.ts";
import { lockDataDirectory } from "./dataLock.ts";
import { loadEnvironment } from "./environment.ts";
import { openBrowser } from "./openBrowser.ts";
import { protectData } from "./protectData.ts";

/** Less than a service manager waits before it kills. */
const STOP_LIMIT_MS = 5000;

/** Connections that wait to be accepted. In a shorter queue one computer that dials all the time leaves no place for others. */
const QUEUE = 4096;

const log = new Log("SERVER", undefined);

// A full disk or a closed terminal takes no more lines, but the doors have to be driven.
for (const output of [process.stdout, process.stderr]) output.on("error", () => {});

const hasOwnPassword = Boolean(process.env.ROOT_INITIAL_PASSWORD);
loadEnvironment(log);
// A developer's data lie among the sources.
if (isBuildRun()) protectData(runtimeDir(), log);

// Levels, limits and the language of the log are read when modules load, so these come after the environment.
const { App } = await import("../app.ts");
const { createServer, describeEndpoint, endpointFrom, failureToListen, removeDeadPipe } = await import(
  "./listen.ts"
);
const { welcome } = await import("./welcome.ts");

const endpoint = endpointFrom(process.env.PORT);
const app = new App();
for (const signal of ["SIGINT", "SIGTERM"] as const)
  process.once(signal, () => stop().finally(() => process.exit()));

// A second server would poll the same doors and take events that are then lost with it. So one that shares its data
// ends, and one that can't listen builds no services.
const isAlone = await lockDataDirectory();
const endsWithoutServer = !isAlone || process.env.CLOSE_TERMINATE_OFF === "true";
await removeDeadPipe(endpoint);
const refusal = endsWithoutServer ? await failureToListen(endpoint) : undefined;
if (!isAlone && !refusal) {
  log.error(`Another server uses the data directory [${runtimeDir()}]`);
  process.exit(1);
}
await app.run(refusal === undefined);

log.info("Init App");
log.info(describeEndpoint(endpoint));
if (refusal) await giveUp(refusal);
else if (app.express) start(app.express);
else {
  log.error("The application is not initialised, the server is not started");
  process.exit(1);
}

/** What has to happen before the process ends. A database that hangs doesn't keep it. */
export async function stop(): Promise<void> {
  await Promise.race([app.finish(), delay(STOP_LIMIT_MS)]);
}

function start(express: NonNullable<typeof app.express>): void {
  try {
    const { server, protocol } = createServer(express, log, (key) => app.report(key));
    process.env.PROTOCOL_THREAD = protocol;
    server.on("error", giveUp);
    server.listen(endpoint, QUEUE, () => announce(protocol));
  } catch (error) {
    log.error(error);
  }
}

function announce(protocol: string): void {
  log.info(typeof endpoint === "string" ? `Listening on pipe ${endpoint}` : `Listening on port ${endpoint}`);
  const port = String(process.env.PORT);
  if (process.emit("vemo:listening" as never, { protocol, port } as never)) return;
  const address = `${protocol}://localhost:${port}`;
  if (typeof endpoint === "number") void welcome(address, hasOwnPassword).catch((error) => log.error(error));
  if (process.env.OPN === "true" && !process.argv.slice(2).includes("-w")) openBrowser(address);
}

async function giveUp(error: NodeJS.ErrnoException): Promise<void> {
  if (error.code === "EADDRINUSE") {
    app.report("PORT_IS_ALREADY_IS_USE", `  PORT: [${describeEndpoint(endpoint)}]`);
    // The journal is written in the background, and this is the entry that explains the end.
    if (endsWithoutServer) await Promise.all([app.stopLogs(), delay(2500)]);
  } else if (error.code === "EACCES") log.error(`${describeEndpoint(endpoint)} requires elevated privileges`);
  else log.error(`${describeEndpoint(endpoint)} can't be listened on: ${error.message}`);
  if (endsWithoutServer) process.exit(1);
}
