/*
 * Checks that looking a session up counts as using it, which decides who is dropped from a full
 * store.
 */
import type { SessionData } from "express-session";
import { expect, test } from "vitest";
import { Sessions } from "./sessions.ts";

test("whoever is there stays logged in, however many others log in", async () => {
  const sessions = new Sessions(3);
  const isKnown = (id: string) =>
    new Promise<boolean>((resolve) => sessions.get(id, (_error, session) => resolve(Boolean(session))));
  sessions.set("guard", {} as SessionData);
  // With room for three, "script 0" is dropped when "script 2" logs in, as "guard" was read since.
  for (let login = 0; login < 10; login++) {
    sessions.set(`script ${login}`, {} as SessionData);
    expect(await isKnown("guard")).toBe(true);
  }
  expect([await isKnown("script 0"), await isKnown("script 9")]).toEqual([false, true]);
});
