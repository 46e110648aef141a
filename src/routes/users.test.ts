/*
 * Checks that a failed login lookup is reported as that failure when an account is added.
 */
import { expect, test, vi } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { models } from "../models/index.ts";
import { failure } from "../utils/response.ts";

test("no login is called taken because the database is away", async () => {
  const api = await serveApi();
  // The spy stands in for the lookup, so no database has to be broken.
  vi.spyOn(models.User, "checkingLogin").mockResolvedValue(failure("UNEXPTED_ERROR", "Locked"));
  expect(await api.send("POST", "/user", { login: "anna", password: "secret" })).toMatchObject({
    messageCode: "UNEXPTED_ERROR",
    message: "Locked",
  });
  await api.close();
});
