export type { Catalogue, MessageEntry, MessageLog } from "./systemMessage/catalogue.ts";
export type { Facility } from "./systemMessage/grade.ts";
export type { MessageKey } from "./systemMessage/keys.ts";
