import type { ListedZone } from "../../../src/routes/mangment/objectsController.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { hexOf } from "../../runtime/swatches.ts";
import { trunc } from "../../runtime/text.ts";
import { createTreeArr, createTreeObject } from "../../widgets/trees.ts";

/** The two sides of a door, as the server names them. */
export type Side = "inside" | "outside";

export interface ZoneOption {
  id: number;
  text: string;
  /** Missing for the colour of the text. */
  colour?: string;
}

/** Every new zone has the first one, which nobody could read. */
const withoutColour = ["rgb(220, 223, 226)", "#000000"];

let zones: readonly ZoneOption[] = [];

export function useZones(records: ListedZone[]): void {
  zones = createTreeArr(0, 0, createTreeObject(records)).map(({ id, name, color }) => ({
    id,
    text: trunc(name),
    colour: colourOf(color),
  }));
}

export function colourOf(color: string | null | undefined): string | undefined {
  return !color || withoutColour.includes(color) ? undefined : hexOf(color);
}

/** What can stand on a side. The first option is no zone. */
export function zonesFor(side: Side): [ZoneOption, ...ZoneOption[]] {
  return [{ id: 0, text: LANG_FILE.passageSystem.tablePointList.selectEntity[side] }, ...zones];
}
