import { ConverterState, getConverterState, LineType } from "../core/vantelTypes.ts";
import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, failure, isOk, ok } from "../utils/response.ts";
import { ifEmpty, integer, type NewRow, primaryKey, type Row, stamps, string } from "./database/columns.ts";
import {
  ExchangeableModel,
  errorFromModel,
  type Maybe,
  type UpdateResult,
  wrongIncomingData,
} from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable } from "./database/table.ts";

const log = new Log("CONVERTER_MODEL", process.env.MODELS_LOG_LEVEL);

/** The most converters that one request adds to try the lists out with. */
const FILL_LIMIT = 1000;

const columns = {
  id: primaryKey(),
  name: string(),
  desc: string(),
  /** "ACTIVE" or "DISACTIVE". */
  state: string({ required: true }),
  /** A host, or the path of a serial port. */
  address: string({ required: true, refuse: ifEmpty("address") }),
  /** A serial line has its baud rate here. */
  port: integer({ required: true, refuse: ifEmpty("port") }),
  connType: string({ required: true }),
  type: string(),
  /** The device's own number. Several may have the same, or none. */
  serial: string(),
  /** The number of the USB adapter, by which a device is recognised on another port. */
  usbSerial: string(),
  firmwareVersion: string(),
  mode: string(),
  status: string({ required: true, default: "CREATED" }),
  /** The key for reaching the converter through the proxy: a secret. */
  authKey: string(),
  ...stamps,
};

type Columns = typeof columns;
export type ConverterRow = Row<Columns>;
export type NewConverter = Omit<NewRow<Columns>, "state"> & { state?: Maybe<string> };

/** The converters through which the server reaches the controllers on their buses. */
export class Converter extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Converters", columns);

  /** All of them, without their keys. */
  getInSystem(): Promise<BasicResponse<Omit<ConverterRow, "authKey">[]>> {
    return attempt(async () => {
      const converters = (await this.table.findAll()).map(({ authKey, ...converter }) => converter);
      if (converters.length === 0) return failure("ERROR_NOT_FOUND", "Controllers not found", []);
      return ok("Get converters id successfully", converters);
    }, reduceModelResponse);
  }

  add(props: Maybe<NewConverter>): Promise<BasicResponse<ConverterRow>> {
    return attempt(async () => {
      if (!props) return failure("ERROR_INVALID_PARAMETER", "Wrong or null propertys.", [props]);
      const state = props.state ?? ConverterState.ACTIVE;
      return ok(
        "Converter add successfully.",
        await this.table.insert({ ...this.table.ownFields(props), state }),
      );
    }, reduceModelResponse);
  }

  getProps(id: Maybe<number>): Promise<BasicResponse<ConverterRow>> {
    return attempt(async () => {
      if (id == null) return failure("ERROR_INVALID_PARAMETER", "Invalid id", id);
      const converter = await this.table.findById(id);
      if (!converter) return failure("ERROR_NOT_FOUND", "Converter not found", id);
      return ok("Get props id successfully", converter);
    }, errorFromModel);
  }

  updateProps(id: Maybe<number>, props: Maybe<Partial<ConverterRow>>): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      if (id == null || !props)
        return failure("ERROR_INVALID_PARAMETER", "ID is null. Or props.", [id, props]);
      const changed = await this.table.update(this.table.ownFields(props), { id });
      if (!changed) return failure("ERROR", "Error to update converter.", [changed]);
      return ok("Converter update successfully.", [changed]);
    }, reduceModelResponse);
  }

  /** The controllers of a converter go first, one by one: by cascade their journals would go in one long statement. */
  delete(id: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (id == null) return wrongIncomingData(id);
      const converter = await this.table.findById(id);
      if (!converter)
        return failure("ERROR_NOT_FOUND", "Delete Converter done with errors. Not found in system");
      const { Controller } = this.models;
      for (const controller of await Controller.table.find({ where: { converterId: id } })) {
        const deleted = await Controller.delete(controller.id);
        if (!isOk(deleted) && deleted.status !== "ERROR_NOT_FOUND") return deleted;
      }
      await this.table.delete({ id });
      return ok("Delete converter successfully");
    }, reduceModelResponse);
  }

  setState(id: Maybe<number>, state: Maybe<string>): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      if (id == null || state == null) return wrongIncomingData(id, state);
      const known = getConverterState(state);
      if (!known) return failure("ERROR_INVALID_PARAMETER", `Wrong state: ${state}`);
      const changed = await this.table.update({ state: known }, { id });
      if (!changed) return failure("ERROR_NOT_FOUND", "Set state - done with errors");
      return ok("Set state - done.", [changed]);
    }, reduceModelResponse);
  }

  checkEndpointOnEntry(address: Maybe<string>, port: Maybe<number>): Promise<BasicResponse<boolean>> {
    return attempt(async () => {
      if (address == null || port == null) return wrongIncomingData(address, port);
      return entry(await this.table.findOne({ address, port }));
    }, reduceModelResponse);
  }

  checkBySerial(serial: Maybe<string | number>): Promise<BasicResponse<boolean>> {
    return attempt(async () => {
      if (serial == null) return wrongIncomingData(serial);
      return entry(await this.table.findOne({ serial: String(serial) }));
    }, reduceModelResponse);
  }

  /** Adds converters that don't exist, to try the lists out with. */
  async fillDefault(
    address: Maybe<string>,
    firstPort: Maybe<number>,
    count: Maybe<number>,
  ): Promise<BasicResponse<object>> {
    if (address == null || firstPort == null || count == null)
      return failure("ERROR_INVALID_PARAMETER", "Wrong incoming argument(s).", {});
    let failures = 0;
    for (let i = 0; i < Math.min(count, FILL_LIMIT); i++) {
      const line = { address, port: firstPort + i, connType: LineType.TCP };
      const result = await this.add({ ...line, serial: String(i), desc: "xcxc", name: `Stub: ${i * 100}` });
      if (isOk(result)) continue;
      failures++;
      log.error(result);
    }
    return failures > 0
      ? failure("ERROR", "Fill default values done with errors.", {})
      : ok("Fill default values done succesffuly", {});
  }
}

function entry(found: unknown): BasicResponse<boolean> {
  return found ? ok("OK", true) : failure("ERROR_NOT_FOUND", "ERROR_NOT_FOUND", false);
}
