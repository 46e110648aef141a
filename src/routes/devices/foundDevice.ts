import { maybeText, optional, text, whole } from "../frame/fields.ts";

/** What the row of a controller that was found on a bus tells of the device. */
export const foundDevice = {
  idOnBus: optional(whole),
  type: text,
  serial: maybeText,
  state: maybeText,
};
