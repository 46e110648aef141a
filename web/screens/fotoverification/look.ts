import { html, nothing, render } from "lit-html";
import { repeat } from "lit-html/directives/repeat.js";
import { styleMap } from "lit-html/directives/style-map.js";
import { EventType, EventTypeColor, isRefusal } from "../../../src/core/eventTypes.ts";
import type { Snapshot } from "../../../src/routes/fotoVerificationController.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE, textUnder } from "../../runtime/language.ts";
import { trunc } from "../../runtime/text.ts";
import { doorTimeText } from "../../runtime/time.ts";
import { drowIdentifierCart } from "../../widgets/cardDisplay.ts";
import { helpMark } from "../../widgets/help.ts";
import { DEFAULT_AVATAR } from "../../widgets/photos.ts";
import type { Passage } from "./passages.ts";

const LONG = 255;

const EVENTS_SOURCE_TYPES: Record<number, string> = { 0: "inside", 1: "outside" };

/** The card of who passes now, to be read from some distance. */
export function drawCard(passage?: Passage): void {
  const texts = LANG_FILE.fotoverificationPage.verificationBox;
  const { snapshot, photo = html`<img src=${DEFAULT_AVATAR} alt="" />` } = passage ?? {};
  const card = find(".j-passage");
  card.style.setProperty("--colour", snapshot ? colourOf(snapshot) : null);
  render(
    html`
      ${isRefusal(snapshot?.directionType) ? html`<div class="passage-refusal">${texts.refused}</div>` : nothing}
      <div class="passage-name ${snapshot ? "" : "is-empty"}">${nameOf(snapshot) || texts.fullName}</div>
      <div class="passage-post">
        ${trunc(snapshot?.position ?? "")} <small>${trunc(snapshot?.department ?? "")}</small>
      </div>
      <div class="passage-photo">${photo}</div>
      ${snapshot ? details(snapshot) : nothing}
    `,
    card,
  );
}

function details(snapshot: Snapshot) {
  const texts = LANG_FILE.fotoverificationPage.verificationBox;
  const { personalNumber, time, workZone, identifier, comment, description } = snapshot;
  const fact = (label: string, content: unknown, classes = "") =>
    html`<div class=${classes}><dt>${label}</dt><dd>${content}</dd></div>`;
  return html`
    <dl class="passage-facts">
      ${fact(texts.workZone, trunc(workZone ?? ""), "is-main")}
      ${fact(texts.direction, directionText(snapshot), "is-main")}
      ${fact(texts.event, eventText(snapshot))}
      ${fact(texts.time, timeText(time))}
      ${fact(texts.identifier, identifier && drowIdentifierCart(identifier))}
      ${fact(texts.personalNumber, trunc(personalNumber ?? "", 20))}
    </dl>
    <dl class="passage-facts is-wide">
      ${fact(texts.comment, trunc(comment ?? "", LONG))}
      ${fact(texts.description, trunc(description ?? "", LONG))}
    </dl>
  `;
}

/** Those who passed before. Without any, `notice` says why. */
export function drawList(passages: readonly Passage[], notice: string): void {
  const { photo, fullName, comment, workZone, identifier, time, direction } =
    LANG_FILE.fotoverificationPage.tableEvent;
  const titles = [fullName, comment, workZone, identifier, time, direction];
  const rows = repeat(passages, (passage) => passage, row);
  render(
    html`
      <table class="table passage-list">
        <thead>
          <tr>
            <th><span class="visually-hidden">${photo}</span></th>
            ${titles.map((title) => html`<th>${title}</th>`)}
          </tr>
        </thead>
        <tbody>
          ${passages.length ? rows : html`<tr><td class="passage-notice" colspan="7">${notice}</td></tr>`}
        </tbody>
      </table>
    `,
    find(".j-old-passages .dimmer"),
  );
}

function row({ snapshot, photo }: Passage) {
  const { personalNumber, description, position, department, comment, workZone, identifier, time } = snapshot;
  return html`
    <tr style=${styleMap({ "--colour": colourOf(snapshot) })}>
      <td>${photo}</td>
      <td>
        <small>${trunc(personalNumber ?? "", 20)}</small>
        <div>${nameOf(snapshot)} ${helpMark(description && trunc(description, LONG))}</div>
        <small>${trunc(position ?? "")} ${trunc(department ?? "")}</small>
      </td>
      <td><div>${trunc(comment ?? "", LONG)}</div></td>
      <td>${trunc(workZone ?? "", 20)}</td>
      <td class="passage-card">${drowIdentifierCart(identifier || null)}</td>
      <td>${timeText(time)}</td>
      <td>
        <strong>${directionText(snapshot)}</strong>
        <div>${eventText(snapshot)}</div>
      </td>
    </tr>
  `;
}

function nameOf({ shortName, fullName }: Partial<Snapshot> = {}): string {
  return shortName ? trunc(shortName, 50) : trunc(fullName ?? "", LONG);
}

function timeText(time: number | null): string {
  return time === null ? "" : doorTimeText(time);
}

function directionText({ direction }: Snapshot): string {
  return textUnder(LANG_FILE.fotoverificationPage.tableEvent, EVENTS_SOURCE_TYPES[direction]) ?? "";
}

function eventText({ directionType }: Snapshot): string {
  return textUnder(LANG_FILE.vantelEventInfo, EventType.getNameByCode(directionType)) ?? "";
}

/** An event has the same colour as in the event log. */
function colourOf({ directionType }: Snapshot): string {
  return EventTypeColor.getColorByType(EventType.getNameByCode(directionType));
}
