// It keeps no file in the checkout.
import "./dataDirectory.ts";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { buildPipeline } from "../../src/app/pipeline.ts";
import { initResponseActionClass } from "../../src/core/global.ts";
import { load as loadLanguages } from "../../src/core/LanguageClass.ts";
import type { Core } from "../../src/core/registry.ts";
import type { LogEntry } from "../../src/core/responseAction.ts";
import { SystemUserClass } from "../../src/core/systemUserClass.ts";
import { openModels } from "../../src/models/database/open.ts";
import { models } from "../../src/models/index.ts";
import { type Dialect, emptyDatabase } from "./database.ts";
import { Browser } from "./server.ts";

/**
 * The whole way of a request in this process, on a new database in `models`, with the services that the test gives.
 * `root` is logged in as the administrator, and `send` gives the envelopes of its replies; `journal` is what would go
 * to the system journal.
 */
export async function serveApi(core: Core = {}, dialect: Dialect = "sqlite") {
  const { engine, drop } = await emptyDatabase(dialect);
  await openModels(engine, models);
  const journal: LogEntry[] = [];
  initResponseActionClass({ push: () => {}, pushToDb: (entry) => journal.push(entry) }, models);
  core.SystemUser = new SystemUserClass();
  core.SystemUser.init();

  const pipeline = buildPipeline(core, loadLanguages());
  const server = createServer(pipeline).listen(0, "127.0.0.1");
  await once(server, "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const browser = () => new Browser(origin);
  const root = browser();
  await root.logIn("root", "root password");
  const send = async <Data = unknown>(method: string, path: string, body?: object) => {
    const reply = await root.send(method, path, body);
    const { messageCode, message, data } = reply.body as { messageCode: string; message: string; data: Data };
    return { status: reply.status, messageCode, message, data };
  };
  const close = async () => {
    server.closeAllConnections();
    server.close();
    await models.connection.close();
    await drop();
  };
  return { pipeline, origin, browser, root, send, journal, close };
}
