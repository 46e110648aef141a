/*
 * Runs a server whose way to PostgreSQL can be cut or left hanging, and checks that an existing
 * session still changes the mode while a new login gets an error.
 */
import { describe, expect, test, vi } from "vitest";
import { emptyDatabase } from "./support/database.ts";
import { DatabaseLine } from "./support/databaseLine.ts";
import { TestServer } from "./support/server.ts";

describe.concurrent("while PostgreSQL is", () => {
  test.for(["away", "hanging"] as const)(
    "%s, whoever is logged in goes on, and a login fails",
    async (state, { onTestFinished }) => {
      const { engine, drop } = await emptyDatabase("postgres");
      if (engine.dialect !== "postgres") throw new Error("This needs PostgreSQL.");
      const line = await DatabaseLine.to(engine.port);
      const server = await TestServer.start({ engine: { ...engine, port: line.port } });
      onTestFinished(async () => {
        await server.remove();
        line.close();
        await drop();
      });
      // This login has to come before the line is broken, since the session must already exist by
      // then.
      const root = await server.asRoot();

      line.set(state);
      for (const mode of ["FIRE", "NORMAL"]) {
        expect(await root.send("POST", "/mode", { mode })).toMatchObject({ status: 200 });
        expect(await root.get("/mode")).toMatchObject({ body: { data: { mode } } });
      }
      expect(await server.browser().logIn("root", "root password")).toMatchObject({
        status: 500,
        body: {
          messageCode: "LOGIN_ERROR",
          message: expect.stringContaining("The database doesn't answer."),
        },
      });

      line.set("open");
      // The server isn't restarted: a login that succeeds within 20 seconds shows that it has
      // found the database again by itself.
      await vi.waitFor(() => server.asRoot(), 20_000);
    },
  );
});
