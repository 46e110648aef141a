import { integer, primaryKey, type Row, stamps, string } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

/** Refuses null, empty text and 0. */
function ifEmpty(name: string) {
  return (value: unknown) => (value ? undefined : `${name} is null or empty`);
}

const columns = {
  id: primaryKey(),
  name: string(),
  desc: string(),
  /** "ACTIVE" or "DISACTIVE". */
  state: string({ required: true }),
  /** A host, or the path of a serial port. */
  address: string({ required: true, refuse: ifEmpty("address") }),
  /** Of a serial line, the baud rate. */
  port: integer({ required: true, refuse: ifEmpty("port") }),
  connType: string({ required: true }),
  type: string(),
  /** The device's own number. Several may have the same, or none. */
  serial: string(),
  /** Of the USB adapter, by which a device is recognised on another port. */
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

/** The converters through which the server reaches the controllers on their buses. */
export class Converter extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("Converters", columns);
}
