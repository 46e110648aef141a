import { once } from "node:events";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { describe, expect, test, vi } from "vitest";
import project from "../package.json" with { type: "json" };
import { dialects, emptyDatabase } from "./support/database.ts";
import { freePort } from "./support/freePort.ts";
import { TestServer } from "./support/server.ts";

// Most of the time goes by with waiting for other processes.
describe.concurrent("the server", () => {
  test.for(dialects)(
    "serves the start page at its first start and lets the administrator in, on %s",
    async (dialect, { onTestFinished }) => {
      const { engine, drop } = await emptyDatabase(dialect);
      const server = await TestServer.start({ engine });
      onTestFinished(() => server.remove().then(drop));
      const anybody = server.browser();
      expect((await anybody.get("/")).body).toContain("<title>");
      expect((await anybody.get("/version")).body).toMatchObject({ data: { version: project.version } });
      await server.asRoot();
    },
  );

  test("tells where its pages are and, until somebody has logged in, the first login", async ({
    onTestFinished,
  }) => {
    // The password comes from the environment file.
    const server = await TestServer.start({ env: { ROOT_INITIAL_PASSWORD: undefined } });
    onTestFinished(() => server.remove());
    await vi.waitFor(() => expect(server.output).toContain("First login: root / vqnx"), 10_000);
    expect(server.output).toContain(`Open in a browser: ${server.url.replace("127.0.0.1", "localhost")}`);
    expect(await server.browser().logIn("root", "vqnx")).toMatchObject({ status: 200 });
    await server.stop();
    await server.start();
    await vi.waitFor(() => expect(server.output).toContain("Open in a browser"), 10_000);
    expect(server.output).not.toContain("First login");
  });

  test("keeps a chosen password to itself", async ({ onTestFinished }) => {
    const server = await TestServer.start();
    onTestFinished(() => server.remove());
    await vi.waitFor(() => expect(server.output).toContain("root / $ROOT_INITIAL_PASSWORD"), 10_000);
    expect(server.output).not.toContain("root password");
  });

  test("goes on when a second one on the same port says so and ends", async ({ onTestFinished }) => {
    const server = await TestServer.start();
    onTestFinished(() => server.remove());
    const second = server.spawn();
    expect(await once(second, "exit")).toEqual([1, null]);
    const root = await server.asRoot();
    const { body } = await root.get("/syslog?draw=1&start=0&length=100");
    expect(body).toMatchObject({
      data: {
        data: expect.arrayContaining([expect.objectContaining({ messageKey: "PORT_IS_ALREADY_IS_USE" })]),
      },
    });
  });

  test("keeps a server on another port from its data", async ({ onTestFinished }) => {
    const server = await TestServer.start();
    onTestFinished(() => server.remove());
    writeFileSync(join(server.dataDir, "config.json"), JSON.stringify({ PORT: await freePort() }));
    const second = server.spawn();
    let output = "";
    second.stdout?.on("data", (text) => (output += text));
    expect(await once(second, "exit")).toEqual([1, null]);
    expect(output).toContain("Another server uses the data directory");
    await server.asRoot();
  });

  test.for([0, 60, 200])(
    "starts again when it was killed %i ms into making its database",
    async (moment, { onTestFinished }) => {
      const server = await TestServer.prepare();
      onTestFinished(() => server.remove());
      const killed = server.spawn();
      for await (const output of killed.stdout ?? []) if (String(output).includes("db dialect")) break;
      await delay(moment);
      killed.kill("SIGKILL");
      if (killed.signalCode === null) await once(killed, "exit");
      await server.start();
      await server.asRoot();
    },
  );

  test("leaves a database whose one file holds everything", async ({ onTestFinished }) => {
    const server = await TestServer.start();
    onTestFinished(() => server.remove());
    await server.asRoot();
    await server.stop();
    const log = join(server.dataDir, "db/database.sqlite-wal");
    expect(existsSync(log) ? readFileSync(log).length : 0).toBe(0);
  });

  test("serves when nobody takes its output", async ({ onTestFinished }) => {
    const server = await TestServer.prepare();
    const child = server.spawn();
    onTestFinished(async () => {
      if (child.kill("SIGKILL")) await once(child, "exit");
      await server.remove();
    });
    child.stdout?.destroy();
    child.stderr?.destroy();
    await vi.waitFor(() => server.asRoot(), 30_000);
  });

  test("speaks the language of the log, and HTTP where its certificate is missing", async ({
    onTestFinished,
  }) => {
    const server = await TestServer.start({ config: { LOG_LANGUAGE: "ru", PROTOCOL: "https" } });
    onTestFinished(() => server.remove());
    const root = await server.asRoot();
    await vi.waitFor(async () => {
      const { body } = await root.get("/syslog?draw=1&start=0&length=100");
      expect(JSON.stringify(body)).toContain("HTTPS_GET_DIRECTION_CERTIFICATE_ERROR");
    }, 10_000);
    expect(server.output).toContain("HTTP-приложение");
    expect(server.output).not.toContain("Перевод отсутствует");
    const folder = join(server.dataDir, "logs/SystemLog");
    const lines = () => {
      const files = existsSync(folder) ? readdirSync(folder).filter((name) => name.endsWith(".log")) : [];
      return files.map((name) => readFileSync(join(folder, name), "utf8")).join("");
    };
    await vi.waitFor(() => expect(lines()).toContain("HTTP-приложение"), 10_000);
  });
});
