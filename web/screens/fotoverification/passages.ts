import type { Snapshot } from "../../../src/routes/fotoVerificationController.ts";
import { boxLoader } from "../../runtime/busy.ts";
import { pause } from "../../runtime/connection.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { LatestAnswer } from "../../runtime/latest.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { checkingPhoto } from "../../widgets/photos.ts";
import { filter } from "./filter.ts";
import { drawCard, drawList } from "./look.ts";

const MOST_LISTED = 10;
const AGAIN_MS = 10_000;

/** Who passed, with a picture element of its own: a photo that comes late must not stand beside the next name. */
export interface Passage {
  snapshot: Snapshot;
  photo: HTMLImageElement;
}

const loads = new LatestAnswer();

/** The one in the card. */
let shown: Passage | undefined;
/** Those before it, the newest first. */
let earlier: readonly Passage[] = [];

/** Shows who passes now. The one before moves into the list. */
export function DrawEvent(snapshot?: Snapshot): void {
  if (shown) DrawOldEvents([shown, ...earlier]);
  shown = snapshot && withPhoto(snapshot);
  drawCard(shown);
}

function DrawOldEvents(
  passages: readonly Passage[],
  notice = LANG_FILE.dataTablesLanguage.sEmptyTable,
): void {
  earlier = passages.slice(0, MOST_LISTED);
  drawList(earlier, notice);
}

/** Empties the card and loads the list anew: for another filter, and after a time in which nothing could come. */
export function startOver(): void {
  shown = undefined;
  DrawEvent();
  void GetOldEvents();
}

/** Lists who passed last. Resolves after the first attempt; it goes on until one succeeds. */
export async function GetOldEvents(isPoll = false): Promise<void> {
  const { sLoadingRecords, sLoadFailed } = LANG_FILE.dataTablesLanguage;
  const isWanted = loads.open();
  const box = find(".j-old-passages");
  boxLoader(box, "start");
  DrawOldEvents(earlier, sLoadingRecords);
  const { ok, reply } = await QueryAjax<Snapshot[]>({
    url: "fotoverification/event",
    method: "POST",
    data: filter,
    isPoll,
  });
  if (!isWanted()) return;
  boxLoader(box, "stop");
  if (ok) DrawOldEvents((reply.data ?? []).filter((snapshot) => !isShown(snapshot)).map(withPhoto));
  else {
    DrawOldEvents(earlier, sLoadFailed);
    void pause(AGAIN_MS).then(() => (isWanted() ? GetOldEvents(true) : undefined));
  }
}

/** Who passes while the list is being loaded comes over both ways. */
function isShown({ time, identifier, direction }: Snapshot): boolean {
  const { snapshot } = shown ?? {};
  return snapshot?.time === time && snapshot.identifier === identifier && snapshot.direction === direction;
}

function withPhoto(snapshot: Snapshot): Passage {
  const photo = new Image();
  photo.alt = "";
  void checkingPhoto("src", photo, snapshot.imgDist);
  return { snapshot, photo };
}
