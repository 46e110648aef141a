/*
 * Adds a card or changes a stored one in a dialog that is drawn once and refilled for each use.
 * `#card` decides which: while it's unset, `#save` posts a new card, otherwise it puts the changes
 * to that one. Closing the dialog resets the fields, so `add` can open it at once, whereas `edit`
 * has to load the card and fill them first. `#save` waits for the number and the owners, checks
 * the dates, sends the card and hands the result to the callback.
 */
import { html, nothing } from "lit-html";
import type { StoredCard } from "../../src/routes/mangment/identifiersController.ts";
import { waitFor } from "../runtime/arrivals.ts";
import { whileBusy } from "../runtime/busy.ts";
import { runCommand } from "../runtime/command.ts";
import { isTyping, openingOf } from "../runtime/dialogs.ts";
import { find } from "../runtime/dom.ts";
import { Form, focusFirstField, tellOfEmptyFields } from "../runtime/forms.ts";
import { LANG_FILE } from "../runtime/language.ts";
import { LatestAnswer } from "../runtime/latest.ts";
import { anyText, optional, ticked } from "../runtime/readers.ts";
import { getRecord } from "../runtime/requests.ts";
import { SYSTEM_SETTINGS } from "../runtime/settings.ts";
import { CardNumberFields, cardNumberTemplate } from "./cardNumberFields.ts";
import { CardOwner } from "./cardOwner.ts";
import { DateTimePicker } from "./datePicker.ts";
import { drawDialog } from "./dialog.ts";
import { checkBox, dateField } from "./fields.ts";
import { orReload } from "./outdatedRecord.ts";

/**
 * Text, as the `value` of an option is; a stored card may bring its type as a number instead.
 */
const ORDINARY = "5";

/** Gets a card as it's stored now. */
type OnSaved = (card: StoredCard) => unknown;

/** Adds cards by their numbers, and changes the terms of those that exist. A page has one such dialog. */
export class IdentifierDialog {
  readonly #dialog: HTMLDialogElement;
  readonly #number: CardNumberFields;
  readonly #from: DateTimePicker;
  readonly #to: DateTimePicker;
  readonly #form;
  /** Without this field a card keeps its owner. */
  readonly #owner?: CardOwner;
  /** The last card that was asked for is the one that is shown. */
  readonly #loads = new LatestAnswer();
  /** The card that is changed; none when one is added. */
  #card?: StoredCard;
  /** The type that the card has until the user chooses another one. It may be none of those on offer. */
  #modeType: string | number = ORDINARY;
  #onSaved?: OnSaved;
  /** Shows the card anew, as it's stored by then. */
  #reload?: () => unknown;

  constructor({ hasOwner = false } = {}) {
    const dialog = drawDialog("identifier-modal", {
      title: LANG_FILE.identifierModal.newCard,
      body: fields(hasOwner),
      foot: html`<button class="btn btn-primary j-save-card" type="submit"></button>`,
      onSubmit: (button) => this.#save(button),
    });
    // The dialog has to be drawn by now, because the helpers below look up their fields in it.
    this.#dialog = dialog;
    this.#number = new CardNumberFields(dialog);
    this.#from = new DateTimePicker(find("[name=valid-from]", dialog), { startsNow: true });
    this.#to = new DateTimePicker(find("[name=valid-to]", dialog), { isEnd: true });
    this.#form = new Form(dialog, {
      number: this.#number.read,
      "mode-type": anyText,
      "valid-from": optional(this.#from.read),
      "valid-to": optional(this.#to.read),
      "active-card": ticked,
      "is-guest": ticked,
    });
    if (hasOwner) this.#owner = new CardOwner(find("[name=select-employees]", dialog));
    const modes = this.#form.field("mode-type");
    // Filling the form from code raises no "change", so `#modeType` is replaced here by the user's
    // own choice alone.
    modes.addEventListener("change", () => {
      this.#modeType = modes.value;
    });
    // What the reader sends while the dialog is closed is there when it's opened.
    dialog.addEventListener("closed", () => this.#show());
  }

  add(onSaved: OnSaved): void {
    // A card that `edit` is still loading must not appear over the new one.
    this.#loads.end();
    // The dialog opens without waiting for the owners; `#save` waits for them instead.
    void this.#owner?.offer();
    this.#open(LANG_FILE.add, onSaved);
  }

  /** Loads the card first. It's shown unless the user has gone elsewhere by then. */
  async edit(id: number, button: HTMLElement, onSaved: OnSaved, isWanted = () => true): Promise<void> {
    const isLast = this.#loads.open();
    const card = await whileBusy(button, async () => {
      const stored = await getRecord<StoredCard>(`identifier/${id}`);
      // The owners are fetched along with the card, so that `#show` can select the right one at
      // once.
      await this.#owner?.offer(stored?.employeeId);
      return stored;
    });
    // `#show` comes after this check, so that a late answer can't replace a newer card or what the
    // user is typing.
    if (!card || !isLast() || !isWanted() || isTyping()) return;
    this.#show(card);
    this.#reload = () => this.edit(id, button, onSaved, isWanted);
    this.#open(LANG_FILE.save, onSaved);
  }

  #open(action: string, onSaved: OnSaved): void {
    this.#onSaved = onSaved;
    find(".j-save-card", this.#dialog).textContent = action;
    this.#dialog.showModal();
    focusFirstField(this.#dialog);
    this.#number.start();
  }

  #show(card?: StoredCard): void {
    this.#card = card;
    // Holds the true type even when the select can't show it. A card of type 7 matches no option,
    // so the select falls back to "5", yet 7 is what `#save` sends unless the user chooses
    // another.
    this.#modeType = card?.modeType ?? ORDINARY;
    this.#form.fill({ "active-card": card?.active === 1, "is-guest": card?.isGuest });
    const modes = this.#form.field<HTMLSelectElement>("mode-type");
    modes.value = String(this.#modeType);
    // A select whose value is set to something it doesn't offer becomes empty.
    if (!modes.value) modes.value = ORDINARY;
    // Zero counts as no date, just as null does.
    this.#from.time = card?.validFrom || undefined;
    this.#to.time = card?.validTo || undefined;
    this.#owner?.show(card?.employeeId);
    if (card) this.#number.show(card);
    else this.#number.reset();
  }

  async #save(button: HTMLElement): Promise<void> {
    // Taken before the first wait, so that the later steps belong to this opening and not to one
    // that came after it.
    const opening = openingOf(this.#dialog);
    if (!this.#card && !(await this.#number.isReady(button, opening))) return;
    if (!(await waitFor(this.#owner?.arrival, button, opening))) return;
    // Read after the waits, so that what was typed in the meantime counts too.
    const typed = this.#form.read();
    if (!typed) tellOfEmptyFields(this.#dialog);
    if (!typed || !this.#isInOrder(typed["valid-from"], typed["valid-to"])) return;
    // Copied before the request, because closing the dialog clears `#card` and another opening
    // replaces the callbacks.
    const [card, onSaved, reload] = [this.#card, this.#onSaved, this.#reload];
    // A stored card keeps its number type; a new one takes it from the number fields. Empty dates
    // are sent as null.
    const terms = {
      identifierTypeId: card?.identifierTypeId ?? Number(this.#number.typeId),
      validFrom: typed["valid-from"] ?? null,
      validTo: typed["valid-to"] ?? null,
      isGuest: typed["is-guest"] === true,
    };
    const active = typed["active-card"] === true;
    const reply = await runCommand<StoredCard>({
      url: card ? `identifier/${card.id}` : "identifier",
      method: card ? "PUT" : "POST",
      data: {
        ...terms,
        number: typed.number?.DALLAS,
        active,
        modeType: this.#modeType,
        employeeId: this.#owner?.employeeId ?? card?.employeeId,
        updatedAt: card?.updatedAt,
      },
      button,
      opening,
      refused: orReload(opening, () => reload?.()),
      message: `${card ? "UPDATE" : "ADD"}_IDENTIFIER_${active ? "OK" : "OFF"}`,
    });
    // A changed card is put together from the loaded one and the new terms, with `active` turned
    // back into 1 or 0, the form in which `#show` compares it. A new card comes from the reply,
    // since the server gives it its id.
    const saved = card ? { ...card, ...terms, active: Number(active) } : reply?.data;
    if (reply && saved) onSaved?.(saved);
  }

  /** Whether the card ends after it has begun, and not later than the settings allow. */
  #isInOrder(from = Date.now(), to = from): boolean {
    const { END_DATE_EARLY, VALIDITY_TOO_LONG } = LANG_FILE.message.error;
    // A missing, zero or unreadable setting means no limit. Otherwise it's compared in
    // milliseconds, like the times.
    const longest = Number(SYSTEM_SETTINGS?.idtnf_max_period?.value) || Number.POSITIVE_INFINITY;
    // An empty start counts as now, and an empty end as the start, which passes with a length of
    // 0. With a limit of 1000 and a start at 5000, an end at 5500 passes, 7000 is too long and
    // 4000 too early.
    if (to >= from && to - from <= longest) return true;
    this.#form.refuse("valid-to", to < from ? END_DATE_EARLY : VALIDITY_TOO_LONG);
    return false;
  }
}

/** Deletes a card. It can still be restored. */
export function DeleteCard(id: number, button: HTMLElement, refresh: () => unknown): void {
  void runCommand({
    url: `identifier/${id}`,
    method: "DELETE",
    button,
    message: "DELETE_IDENTIFIER_OK",
    refresh,
  });
}

/**
 * The names given here are the ones that the constructor looks up and uses as keys of its `Form`,
 * so both have to change together.
 */
function fields(hasOwner: boolean) {
  const { modeType, validFrom, validTo, enabled, isGuest, owner } = LANG_FILE.identifierModal;
  return html`
    <div class="form-rows">
      ${cardNumberTemplate()}
      <label>
        <span class="form-label">${modeType.title}</span>
        <select class="form-select" name="mode-type">
          <option value=${ORDINARY}>${modeType.normal}</option>
          <option value="1">${modeType.functional}</option>
          <option value="3">${modeType.blocking}</option>
        </select>
      </label>
      ${
        hasOwner
          ? html`<div>
              <label class="form-label" for="select-employees">${owner}</label>
              <select id="select-employees" name="select-employees"></select>
            </div>`
          : nothing
      }
      <div class="field-pair">${dateField("valid-from", validFrom)} ${dateField("valid-to", validTo)}</div>
      <div class="field-pair">${checkBox("active-card", enabled)} ${checkBox("is-guest", isGuest)}</div>
    </div>
  `;
}
