import { setTimeout as delay } from "node:timers/promises";
import type { ControllerOptions } from "../../simulator/index.ts";
import type { Controller } from "../../src/core/controllerClass.ts";
import { VantelDeviceMangager } from "../../src/core/deviceManager.ts";
import { ControllerTypeNum } from "../../src/core/vantelTypes.ts";
import { WorkersMangementHandlerClass } from "../../src/core/workersManagment.ts";
import type { ControllerRow } from "../../src/models/controller.ts";
import type { Models } from "../../src/models/registry.ts";
import { driverServices } from "../../test/support/devices.ts";
import { useSettings } from "../../test/support/settings.ts";

/** Stores the converter of a simulated bus, and answers its id. */
export async function storeConverter({ Converter }: Models, port: number): Promise<number> {
  const place = { address: "127.0.0.1", port, connType: "TCP", state: "ACTIVE" };
  return (await Converter.table.insert(place)).id;
}

type Simulated = Pick<ControllerOptions, "address" | "serial" | "type">;
type Place = Pick<ControllerRow, "converterId"> & Partial<ControllerRow>;

/** Stores simulated controllers, and answers their rows in the same order. */
export function storeControllers(
  { Controller }: Models,
  controllers: readonly Simulated[],
  place: Place,
): Promise<ControllerRow[]> {
  return Controller.table.insertAll(
    controllers.map(({ address, serial, type = 0x25 }) => ({
      idOnBus: address,
      serial: String(serial),
      type: ControllerTypeNum[type] ?? "",
      state: "ACTIVE",
      inverseDirection: false,
      ...place,
    })),
  );
}

/** Stores a zone that is open all day, and a person who may enter it. */
export async function storeZone(models: Models): Promise<{ zone: number; owner: number }> {
  const { Employee, Entity, Parameter, Period } = models;
  const { id: zone } = await Entity.table.insert({ name: "Site", isPeriodInheritance: false, state: 1 });
  await Period.table.insert({ number: 1, days: 127, from: 0, to: 86_340_000, active: true, entityId: zone });
  const person = { fullName: "Anna Berg", accessTypeSource: "allow", isGuest: false, state: 1 };
  const { id: owner } = await Employee.table.insert(person);
  await Parameter.table.insert({ employeeId: owner, accessTypeSource: "ever" });
  return { zone, owner };
}

/** Drives all stored doors as the server does, and brings them every changed card. The work begins once they are quiet. */
export async function withDoors<Result>(
  models: Models,
  work: (manager: VantelDeviceMangager, doors: Controller[]) => Promise<Result>,
): Promise<Result> {
  useSettings({ auto_sync_identifiers: true, auto_sync_time_zone: true });
  const manager = new VantelDeviceMangager(driverServices(models), async () => []);
  await manager.init();
  const cards = new WorkersMangementHandlerClass(models, manager.cards);
  const count = await models.Controller.table.count();
  const doors = () =>
    [...manager.converter.workList.values()].flatMap(({ controllersManager }) => [
      ...controllersManager.listMap.values(),
    ]);
  // After a start each door is asked for its hours.
  const isQuiet = ({ resources, status }: Controller) =>
    status === "ONLINE" && !resources.scheduleSmart.isReady();
  try {
    while (doors().length < count || !doors().every(isQuiet)) await delay(100);
    return await work(manager, doors());
  } finally {
    cards.stop();
    await manager.stop();
  }
}
