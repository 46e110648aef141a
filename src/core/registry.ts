import type { ConverterPool } from "./systemInfo/devices.ts";
import type { Catalogue } from "./systemLogMessage.ts";

/** The long-lived services. Each is here from the moment when the start-up has made it; every request carries them. */
export interface Core {
  responseAction?: Catalogue;
  DeviceManager?: { readonly converter: ConverterPool };
}
