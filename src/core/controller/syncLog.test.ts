/*
 * Checks which results of card writing become rows of a controller's history, and how a stage of a
 * full write moves between its states. The history is replaced by a list of texts, so repeated
 * problems show up as missing rows.
 */
import { expect, test } from "vitest";
import { ok } from "../../utils/response.ts";
import { ControllerSyncProccess } from "./fullWriteStages.ts";
import { writeSmartSyncLog } from "./syncLog.ts";
import type { Controller } from "./types.ts";

test("a failure that lasts is one row of the history, and one that comes back another", () => {
  const rows: string[] = [];
  // Pushes before its first wait, so all rows are there when the loops end and the test needs no
  // `await`.
  const add = async ({ action, details }: { action: string; details: object }) => {
    rows.push(`${action} ${Object.values(details).join(" ")}`);
    return ok("OK");
  };
  const services = { models: { ControllerSyncLog: { add } } };
  const props = { id: 1, serial: "4682", name: null };
  const controller = { props, services, smartSyncLogLastError: null } as unknown as Controller;
  const silence = { message: "no answer" };
  // The `undefined` in between clears the remembered problem, which makes the last silence news
  // again.
  for (const error of [silence, silence, undefined, silence]) writeSmartSyncLog(controller, {}, error);
  // The number of failures is part of what is compared, so 3 after 2 gives a new row.
  for (const failed of [2, 2, 3]) writeSmartSyncLog(controller, { failed, written: 1 });
  expect(rows).toEqual([
    "SMART_ERROR 0 0 0 no answer",
    "SMART 0 0 0",
    "SMART_ERROR 0 0 0 no answer",
    "SMART_ERROR 1 0 2",
    "SMART_ERROR 1 0 3",
  ]);
});

test("a stage counts its steps, and ends in error after any failure", () => {
  const stage = new ControllerSyncProccess("write");
  expect(stage.update(1)).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
  stage.start(2);
  stage.update(2);
  stage.end();
  expect(stage).toMatchObject({ status: "DONE", progress: 2, error: null });
  stage.riseError(ok("a warning"));
  stage.end();
  stage.end();
  expect(stage).toMatchObject({ status: "ERROR", error: { message: "a warning" } });
  stage.reset();
  expect(stage).toEqual(new ControllerSyncProccess("write"));
});
