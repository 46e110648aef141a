/** What the rest of the server has the controllers do about cards and hours. The device manager takes it. */
import type { BasicResponse } from "../../utils/response.ts";
import { ACCESS_TYPE_SOURCE, type Identifier, IdentifierClass } from "../identifierClass.ts";
import type { ZonePeriod } from "./types.ts";

/** A card to be written or, with `delete` in its status, to be cleared. Of a removed card its id is enough. */
export type Card = IdentifierClass<Identifier & { id: number; employeeId?: number | null }>;

/** What takes a card out of a controller. */
export function removalOf(id: number): Card {
  return new IdentifierClass(
    { id, number: "" },
    { accessTypeSource: ACCESS_TYPE_SOURCE.NEVER },
    { delete: true },
  );
}

/** One changed card. The latest of a card replaces what waits for it at that controller. */
export interface CardAction {
  idClass: Card;
}

/**
 * Reads the cards of the zone that a controller serves. A write of all cards calls it when it begins, which can be days
 * after it was asked for. Without a list nothing is cleared, and the write begins anew later. Where no cards can be found,
 * because the door belongs to no zone any more, the request is over, and the door keeps what it holds.
 */
export type MakeCardList = (controllerId: number) => Promise<BasicResponse<readonly Card[]>>;

/** The latest hours of a zone, in the order of their ids: the mask of a rule counts them so. */
export class PeriodsClass {
  constructor(readonly periods: readonly ZonePeriod[] | undefined) {}
}

/** Who asked for a write of all cards. */
export interface SyncOrigin {
  mode: "AUTO" | "MANUAL";
  user: string;
}
