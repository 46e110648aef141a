import { expect, test } from "vitest";
import { type ConverterPool, describeDevices } from "./devices.ts";

test("counts what is switched on and on line, and keeps authorization keys to itself", () => {
  const active = { inSystem: true, state: "ACTIVE" };
  const pool = {
    getlist: () => [
      {
        info: { status: "CONNECTED" },
        props: { id: 1, ...active },
        line: { type: "TCP", address: "10.0.0.5", authKey: "secret" },
      },
      { info: { status: "DISCONNECTED" }, props: { id: 300, inSystem: false, state: "ACTIVE" }, line: {} },
    ],
    workList: new Map([
      [
        1,
        {
          controllersManager: {
            listed: [
              { props: { id: 7, serial: 100, ...active }, status: "ONLINE" },
              { props: { id: 8, serial: 101, ...active, state: "DISACTIVE" }, status: "DISACTIVE" },
            ],
          },
        },
      ],
      [300, {}],
    ]),
  } satisfies ConverterPool;

  const devices = describeDevices(pool);
  expect(devices).toMatchObject({
    cvtnum: 2,
    cvtActive: 1,
    cvtOnline: 1,
    ctrnum: 2,
    ctrActive: 1,
    ctrOnline: 1,
  });
  expect(devices.controllers[0]).toEqual({ id: 7, serial: 100, ...active, status: "ONLINE" });
  expect(devices.converters[0]?.line).toMatchObject({ address: "10.0.0.5" });
  expect(JSON.stringify(devices)).not.toContain("secret");
});
