import { type BasicResponse, ok } from "../../utils/response.ts";
import { messageLine } from "../systemLogMessage.ts";
import { logger } from "./log.ts";

/** Where the body of the list holds one bit for each bus address, from address 2 on. */
const BITMAP = { from: 8, to: 21 };
const FIRST_ADDRESS = 2;

/** The bus addresses of a converter's controllers. A body that is too short gives none, and no failure. */
export function parseControllersList(body: Uint8Array): BasicResponse<number[] | undefined> {
  if (body.length < BITMAP.to) {
    logger.error(() => messageLine("PARSE_CONTROLLERS_LIST_ERROR"));
    return ok("Given array is not a valid representation of controllers list");
  }
  const bytes = [...body.subarray(BITMAP.from, BITMAP.to)];
  const addresses = bytes.flatMap((byte, index) =>
    [0, 1, 2, 3, 4, 5, 6, 7].filter((bit) => byte & (1 << bit)).map((bit) => index * 8 + bit + FIRST_ADDRESS),
  );
  return ok("Pull controllers list done successfully", addresses);
}
