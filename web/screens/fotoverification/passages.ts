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
/** The clocks of two doors can differ by so much. */
const CLOCKS_MS = 10_000;

/** Who passed, with a picture element of its own: a photo that comes late must not stand beside the next name. */
export interface Passage {
  snapshot: Snapshot;
  photo: HTMLImageElement;
}

const loads = new LatestAnswer();

/** Who stands in the large card. */
let shown: Passage | undefined;
/** Who passed before, the newest first. */
let earlier: readonly Passage[] = [];
/** Why nobody has passed before. */
let notice = "";

/** Shows who passes now. The one before moves into the list, where whoever passed long before them comes at once. */
export function DrawEvent(snapshot?: Snapshot): void {
  const passage = snapshot && withPhoto(snapshot);
  // The list may know of them already.
  const others = (shown ? [shown, ...earlier] : earlier).filter(
    (other) => !snapshot || !isSame(other.snapshot, snapshot),
  );
  if (passage && isPast(passage, shown ?? earlier[0])) {
    DrawOldEvents([passage, ...others.filter((other) => other !== shown)]);
    return;
  }
  shown = passage;
  drawCard(shown);
  DrawOldEvents(others);
}

/** A door whose line was down tells of passages of minutes ago. */
function isPast({ snapshot }: Passage, newest: Passage | undefined): boolean {
  return newest !== undefined && snapshot.instant < newest.snapshot.instant - CLOCKS_MS;
}

function DrawOldEvents(passages: readonly Passage[], reason = notice): void {
  const byTime = passages.toSorted((one, other) => other.snapshot.instant - one.snapshot.instant);
  earlier = byTime.slice(0, MOST_LISTED);
  notice = reason;
  drawList(earlier, notice);
}

/** Empties the card and loads the list anew: for another filter, and after a time in which nothing could come. */
export function startOver(): void {
  DrawEvent();
  void GetOldEvents();
}

/** Lists who passed last. It goes on until it succeeds; meanwhile those of the list before are dimmed. */
export async function GetOldEvents(isPoll = false): Promise<void> {
  const { sLoadingRecords, sLoadFailed, sEmptyTable } = LANG_FILE.dataTablesLanguage;
  const isWanted = loads.open();
  const box = find(".j-old-passages");
  const before = earlier;
  boxLoader(box, "start");
  DrawOldEvents(before, sLoadingRecords);
  const { ok, reply } = await QueryAjax<Snapshot[]>({
    url: "fotoverification/event",
    method: "POST",
    data: filter,
    isPoll,
  });
  if (!isWanted()) return;
  if (ok || !earlier.length) boxLoader(box, "stop");
  if (ok) {
    const listed = reply.data ?? [];
    // Whoever has passed since the server made the list isn't in it.
    const since = earlier.filter(
      (passage) =>
        !before.includes(passage) && !listed.some((snapshot) => isSame(snapshot, passage.snapshot)),
    );
    const others = listed.filter((snapshot) => !isShown(snapshot)).map(withPhoto);
    DrawOldEvents([...since, ...others], sEmptyTable);
    if (shown && isPast(shown, earlier[0])) DrawEvent();
  } else {
    DrawOldEvents(earlier, sLoadFailed);
    void pause(AGAIN_MS).then(() => (isWanted() ? GetOldEvents(true) : undefined));
  }
}

/** Who passes while the list is being loaded comes over both ways. */
function isShown(snapshot: Snapshot): boolean {
  return shown !== undefined && isSame(snapshot, shown.snapshot);
}

function isSame(one: Snapshot, other: Snapshot): boolean {
  return (["time", "identifier", "direction", "directionType", "workZone"] as const).every(
    (field) => one[field] === other[field],
  );
}

function withPhoto(snapshot: Snapshot): Passage {
  const photo = new Image();
  photo.alt = "";
  void checkingPhoto("src", photo, snapshot.imgDist);
  return { snapshot, photo };
}
