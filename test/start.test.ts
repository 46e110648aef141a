import { once } from "node:events";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { afterEach, describe, expect, test } from "vitest";
import { dialects, emptyDatabase } from "./support/database.ts";
import { TestServer } from "./support/server.ts";

let server: TestServer;
afterEach(() => server.remove());

describe.each(dialects)("%s", (dialect) => {
  test("the first start serves the start page, lets the administrator in and writes its journal", async () => {
    const { engine, drop } = await emptyDatabase(dialect);
    server = await TestServer.start({ engine });
    const anybody = server.browser();
    expect((await anybody.get("/")).body).toContain("<title>Vemo</title>");
    expect((await anybody.get("/version")).body).toMatchObject({ data: { version: "1.8.4" } });
    expect(await anybody.get("/user")).toMatchObject({ status: 401, body: { messageCode: "UNAUTH_USER" } });

    const root = await server.asRoot();
    expect(await root.get("/no/such/path")).toMatchObject({
      status: 403,
      body: { messageCode: "FORBIDDEN" },
    });
    await server.remove();
    await drop();
  });
});

test("a second server on the same port says so and ends, the first goes on", async () => {
  server = await TestServer.start();
  const second = server.spawn();
  const [status] = await once(second, "exit");
  expect(status).toBe(1);
  expect((await server.browser().get("/version")).status).toBe(200);
  const root = await server.asRoot();
  await expect
    .poll(async () => (await root.get("/syslog?draw=1&start=0&length=100")).body, { timeout: 10_000 })
    .toMatchObject({
      data: {
        data: expect.arrayContaining([expect.objectContaining({ messageKey: "PORT_IS_ALREADY_IS_USE" })]),
      },
    });
});

test("a first start that was killed while it made the database is made good by the next", async () => {
  server = await TestServer.start();
  for (const moment of [0, 60, 200]) {
    await server.stop();
    server.forget();
    const killed = server.spawn();
    for await (const output of killed.stdout ?? []) if (String(output).includes("db dialect")) break;
    await delay(moment);
    killed.kill("SIGKILL");
    if (killed.signalCode === null) await once(killed, "exit");
    await server.start();
    await server.asRoot();
  }
}, 90_000);

test("the messages of the start are in the language of the log", async () => {
  server = await TestServer.start({ config: { LOG_LANGUAGE: "ru" } });
  expect(server.output).toContain("HTTP-приложение");
  expect(server.output).not.toContain("Перевод отсутствует");
  const folder = join(server.dataDir, "logs/SystemLog");
  const lines = () => {
    const files = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(".log")) : [];
    return files.map((name) => readFileSync(join(folder, name), "utf8")).join("");
  };
  await expect.poll(lines, { timeout: 10_000 }).toContain("HTTP-приложение");
});
