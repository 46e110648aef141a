import type { ConverterRow } from "../../models/converter.ts";
import type { ConverterState } from "../vantelTypes.ts";

/** The mirror of a converter's row. A converter that was only found has no row, and a temporary id. */
export class ConverterProps {
  id = 0;
  name = "";
  desc = "";
  inSystem = false;
  state: ConverterState = "DISACTIVE";
  /** The device's own number. */
  serial: string | undefined = undefined;
  /** Of the USB adapter, by which a device is known on whatever port it appears. */
  usbSerial: string | undefined = undefined;
  type: string | undefined = undefined;

  /** Fields without a value, or with an empty one, keep their defaults. */
  constructor(fields: ConverterFields) {
    this.take(fields, Boolean);
  }

  /** Empty texts, zeros and false are values here. */
  update(fields: ConverterFields): void {
    this.take(fields, (value) => value !== null && value !== undefined);
  }

  private take(fields: ConverterFields, isGiven: (value: unknown) => boolean): void {
    const given = Object.entries(fields).filter(
      ([name, value]) => Object.hasOwn(this, name) && isGiven(value),
    );
    Object.assign(this, Object.fromEntries(given));
  }
}

/** Whatever has some of these columns, as a row does. */
export type ConverterFields = Partial<Omit<ConverterRow, "createdAt" | "updatedAt">> & { inSystem?: boolean };
