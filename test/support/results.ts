import { type BasicResponse, isOk } from "../../src/utils/response.ts";

/** What a successful operation answered with. */
export function dataOf<T>(result: BasicResponse<T>): T {
  if (!isOk(result)) throw new Error(String(result));
  return result.data;
}
