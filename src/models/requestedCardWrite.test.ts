/*
 * Checks, on each engine that `onBothEngines` supplies, that replacing a card write request either
 * succeeds as a whole or changes nothing.
 */
import { expect, test } from "vitest";
import { onBothEngines } from "../../test/support/database.ts";

onBothEngines((database) => {
  test("a request that can't be stored leaves the one before it", async () => {
    const { Controller, Converter, RequestedCardWrite } = database.models;
    const converter = { state: "ACTIVE", address: "10.0.0.5", port: 1, connType: "TCP" };
    const { id: converterId } = await Converter.table.insert(converter);
    const door = { idOnBus: 2, type: "G1", serial: "1", inverseDirection: false };
    const { id } = await Controller.table.insert({ ...door, converterId });
    const origin = { mode: "MANUAL", user: "ann" };
    expect(await RequestedCardWrite.ask(id, origin)).toMatchObject({ status: "OK" });
    // `mode` is a required column, so the insert fails after the earlier request has already been
    // deleted. Only the rollback of the transaction in `ask` brings that row back.
    expect(await RequestedCardWrite.ask(id, { ...origin, mode: null as never })).not.toMatchObject({
      status: "OK",
    });
    expect(await RequestedCardWrite.table.findAll()).toMatchObject([{ controllerId: id, ...origin }]);
  });
});
