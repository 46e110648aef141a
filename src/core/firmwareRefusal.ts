import { type BasicResponse, failure } from "../utils/response.ts";

/** By these names the language packs have the texts for people. */
export const firmwareRefusals = [
  "RUNNING",
  "FIRE",
  "WRONG_MODE",
  "NO_LINE",
  "WRONG_LINE",
  "DISCONNECTED",
  "LINE_BUSY",
  "EMPTY_FILE",
  "WRONG_FORMAT",
  "TOO_LARGE",
  "LONG_NAME",
  "OTHER_DEVICE",
  "FOR_CONVERTER",
  "OTHER_SERIAL",
  "UNKNOWN_VERSION",
  "OLD_VERSION",
  "UNKNOWN_TYPE",
  "UNKNOWN_CONTROLLER",
  "BY_WEB_PAGE",
  "BY_USB",
  "BY_NFC",
  "BY_MAKER",
  "INTERRUPTED",
] as const;

type Name = (typeof firmwareRefusals)[number];

/** Why a device doesn't get a file. The values are filled into the text. */
export interface FirmwareRefusal {
  name: Name;
  values: Record<string, string | number | null>;
}

/** Is thrown to end an update. The text is that of the journal. Without a name the loader has failed on the way. */
export function refusal(
  text: string,
  name: Name = "INTERRUPTED",
  values: FirmwareRefusal["values"] = { REASON: text },
  status: "ERROR" | "ERROR_INVALID_DATA" = "ERROR",
): BasicResponse<never> {
  return failure(status, text, { name, values } satisfies FirmwareRefusal);
}

/** Makes a refusal of anything that has been thrown on the way. */
export function refusalOf(thrown: BasicResponse | Error): FirmwareRefusal {
  const given = "data" in thrown ? (thrown.data as Partial<FirmwareRefusal> | undefined) : undefined;
  const { name, values } = given ?? {};
  return name && values ? { name, values } : { name: "INTERRUPTED", values: { REASON: thrown.message } };
}
