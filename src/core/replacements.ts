import type { NewConverter } from "../models/converter.ts";
import type { Models } from "../models/registry.ts";
import { type BasicResponse, failure, isOk, unwrap } from "../utils/response.ts";
import { type AddedController, takeOverDoor } from "./controllerClass.ts";
import type { VantelDeviceMangager } from "./deviceManager.ts";
import { ModuleLog } from "./moduleLog.ts";
import { answerTo, labelled, type Outcome, reasonOf } from "./outcome.ts";
import { ConverterState } from "./vantelTypes.ts";

const log = new ModuleLog("CONVERTER_ROUTE");

/** Puts a device in the place of another one, which leaves the system when all that belongs to the place has gone over. */
export class Replacements {
  constructor(
    private readonly devices: VantelDeviceMangager,
    private readonly models: Models,
  ) {}

  /** The door keeps its settings, its access rights and its past. */
  async controller(id: number, device: AddedController): Promise<Outcome> {
    const old = await this.models.Controller.getProps(id);
    if (!isOk(old)) {
      const about = { "CONTROLLER ID": id };
      return answerTo(old, { ERROR_NOT_FOUND: ["CONTROLLER_ERROR_NOT_FOUND", labelled(about)] }, [
        "CONTROLLER_PROPS_GET_ERROR",
        labelled({ ...about, STATUS: old.status }),
      ]);
    }
    const { converterId, entityId } = old.data;
    const { converter: pool } = this.devices;
    const converter = pool.workList.get(converterId);
    if (!converter) return { key: "CONVETER_GET_ERROR_NOT_FOUND" };

    const added = await pool.addController(converter, { ...device, entityId });
    const { isNew } = added;
    if (!isOk(added)) {
      const reason = labelled({ MESSAGE: added.message });
      return answerTo(added, {
        ERROR_INVALID_DATA: ["CONTROLLER_ADD_ERROR_INVALID_DATA", reason],
        ERROR: ["CONTROLLER_ADD_ERROR", reason],
      });
    }
    // The device itself, perhaps at another address of the bus.
    if (added.data.id === id) return { key: "CONTROLLER_REPLACE_OK" };
    if (!isNew) await this.moveToZone(added.data.id, entityId);
    const controller = converter.controllersManager.listMap.get(added.data.id);
    if (!controller) throw new Error("The controller has left its converter");
    await takeOverDoor(controller, old.data);

    const deleted = await pool.deleteController(converter, id, added.data.id);
    const reason = labelled({ MESSAGE: deleted.message });
    return answerTo(deleted, {
      OK: "CONTROLLER_REPLACE_OK",
      ERROR_INVALID_DATA: ["CONTROLLER_DELETE_ERROR_INVALID_DATA", reason],
      ERROR: ["CONTROLLER_DELETE_ERROR", reason],
    });
  }

  /** The controllers on the bus stay in the system, and so do their journals. */
  async converter(id: number, fields: NewConverter): Promise<Outcome> {
    const { Controller, Converter } = this.models;
    const { workList } = this.devices.converter;
    const old = await Converter.getProps(id);
    if (!isOk(old)) {
      const details = labelled({ "CONVERTER ID": id, ...reasonOf(old) });
      return { key: "CONVETER_GET_ERROR_NOT_FOUND", details };
    }
    const locked = workList.get(id)?.checkLineLock();
    if (locked) return { key: "CONVERTER_REPLACE_ERROR", details: labelled(reasonOf(locked)) };
    const named = { ...fields, name: old.data.name || "", desc: old.data.desc || "" };
    const created = await this.devices.createConverter(named, { restore: false });
    if (!isOk(created))
      return answerTo(created, { ERROR_ALREADY_ASSIGNED: "CONVERTER_ADD_ERROR_ALREADY_ASSING" }, [
        "CONVERTER_ADD_ERROR",
        labelled(reasonOf(created)),
      ]);

    const moved = await Controller.replaceConverter(id, created.data.id);
    if (!isOk(moved)) {
      const undone = await this.takeOut(created.data.id);
      return isOk(undone)
        ? { key: "CONVERTER_REPLACE_ERROR", details: labelled(reasonOf(moved)) }
        : { key: "CONVERTER_REPLACE_AND_DELETE_ERROR", details: labelled(reasonOf(undone)) };
    }
    // It may have looked for its controllers before they came.
    await workList.get(created.data.id)?.loadControllers();
    const removed = await this.takeOut(id);
    if (!isOk(removed)) return { key: "CONVERTER_REPLACE_ERROR", details: labelled(reasonOf(removed)) };
    log.journal("CONTROLLER_REPLACE", "CONVERTER_DELETE_OK");
    return { key: "CONVERTER_REPLACE_OK", data: [] };
  }

  /** A device that was in the system already has a row, with the access rights of its former door. */
  private async moveToZone(controllerId: number, entityId: number | null): Promise<void> {
    const { Controller } = this.models;
    unwrap(await Controller.deleteObject(controllerId));
    if (entityId !== null) unwrap(await Controller.connectObject(controllerId, entityId));
  }

  /** With a converter its controllers would go, and their journals. */
  private async takeOut(converterId: number): Promise<BasicResponse> {
    if ((await this.models.Controller.getToConverter(converterId)).status !== "ERROR_NOT_FOUND")
      return failure("ERROR", `Converter [${converterId}] still has controllers`);
    const converter = this.devices.converter.workList.get(converterId);
    if (!converter) throw new Error(`Converter [${converterId}] isn't in the pool`);
    await converter.setState(ConverterState.DISACTIVE);
    return this.devices.deleteConverter(converterId);
  }
}
