import { html, nothing } from "lit-html";
import type { ListedCard } from "../../../src/routes/mangment/identifiersController.ts";
import { waitFor } from "../../runtime/arrivals.ts";
import { runCommand } from "../../runtime/command.ts";
import { openingOf } from "../../runtime/dialogs.ts";
import { find } from "../../runtime/dom.ts";
import { Form, focusFirstField, markField } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { ticked } from "../../runtime/readers.ts";
import type { Reply, RequestParameters } from "../../runtime/requests.ts";
import { MILLISECONDS_IN_MINUTE } from "../../runtime/time.ts";
import { getEmMarine } from "../../widgets/cardNumbers.ts";
import { DateTimePicker } from "../../widgets/datePicker.ts";
import { drawDialog } from "../../widgets/dialog.ts";
import { checkBox, dateField } from "../../widgets/fields.ts";
import { orReload } from "../../widgets/outdatedRecord.ts";

/** When a lent card is valid, and whether it's blocked once its holder leaves. */
type Terms = Pick<ListedCard, "validFrom" | "validTo" | "isActiveInTheZone">;

const none: Terms = { validFrom: null, validTo: null, isActiveInTheZone: false };

/** The fields for whoever gets the card. */
export interface Holder {
  /** What is sent of the chosen one; nothing while there is none. */
  readonly chosen: object | undefined;
  /** The list that whoever was typed may still be on. */
  readonly arrival: Promise<void> | undefined;
  /** Brings what there is to choose from up to date: the page may have been open for days. */
  load(): Promise<void>;
  reset(): void;
  /** Marks what the server can't take. */
  refuse?(code: Reply["messageCode"]): void;
}

interface TermsSettings {
  id: string;
  /** The texts that all these dialogs have, each in its own section of the dictionary. */
  texts: Record<"title" | "validFrom" | "validTo" | "blockedIdentifier" | "button", string>;
  /** Stand above the terms, and are read by the holder. */
  fields?: unknown;
  holder?: (box: HTMLElement, onChange: () => void) => Holder;
  url: (card: ListedCard) => string;
  method: RequestParameters["method"];
  refresh: () => unknown;
}

/** Asks for the terms on which a guest card is lent. */
export class TermsDialog {
  readonly #box: HTMLDialogElement;
  readonly #holder?: Holder;
  readonly #from: DateTimePicker;
  readonly #to: DateTimePicker;
  readonly #form;
  #card?: ListedCard;
  /** No card begins or ends before the dialog was opened. */
  #earliest = 0;
  #earliestEnd = 0;
  #latestStart?: number;

  constructor(private readonly settings: TermsSettings) {
    const { id, texts, fields = nothing, holder } = settings;
    this.#box = drawDialog(id, {
      title: html`${texts.title} <span class="j-number"></span>`,
      body: html`
        <div class="form-rows">
          ${fields}
          <div class="field-pair">${dateField("valid-from", texts.validFrom)} ${dateField("valid-to", texts.validTo)}</div>
          ${checkBox("active-card", texts.blockedIdentifier)}
        </div>
      `,
      foot: html`<button class="btn btn-primary j-send" type="submit">${texts.button}</button>`,
      onSubmit: (button) => this.#send(button),
    });
    this.#from = new DateTimePicker(find("[name=valid-from]", this.#box), {
      earliest: () => this.#earliest,
      latest: () => this.#latestStart,
    });
    this.#to = new DateTimePicker(find("[name=valid-to]", this.#box), {
      earliest: () => this.#earliestEnd,
      isEnd: true,
    });
    this.#form = new Form(this.#box, {
      "valid-from": this.#from.read,
      "valid-to": this.#to.read,
      "active-card": ticked,
    });
    this.#holder = holder?.(this.#box, () => this.#check());
    for (const change of ["input", "focusout"]) this.#box.addEventListener(change, () => this.#check());
    this.#box.addEventListener("closed", () => {
      this.#holder?.reset();
      this.#check();
    });
    this.#check();
  }

  /** Shows the terms that the card has, as far as they lie ahead. */
  open(card: ListedCard, { validFrom, validTo, isActiveInTheZone }: Terms = none): void {
    const now = Date.now();
    const [start, end] = [validFrom, validTo].map((time) => Math.max(time ?? 0, now)) as [number, number];
    this.#card = card;
    // The fields have no seconds.
    this.#earliest = now - (now % MILLISECONDS_IN_MINUTE);
    this.#earliestEnd = start - (start % MILLISECONDS_IN_MINUTE);
    this.#latestStart = end > now ? end : undefined;
    this.#form.fill({ "active-card": isActiveInTheZone });
    this.#from.time = start;
    this.#to.time = end;
    // It's taken as it stands, and whoever is in a hurry would lend a dead card.
    if (end === now) markField(this.#form.field("valid-to"), LANG_FILE.guestsManagementPage.endsNow);
    find(".j-number", this.#box).textContent = getEmMarine(card.number);
    this.#box.showModal();
    focusFirstField(this.#box);
    void this.#holder?.load();
  }

  /** Without a holder there is nothing to send. */
  #check(): void {
    find<HTMLButtonElement>(".j-send", this.#box).disabled =
      this.#holder !== undefined && !this.#holder.chosen;
  }

  async #send(button: HTMLElement): Promise<void> {
    const opening = openingOf(this.#box);
    if (!(await waitFor(this.#holder?.arrival, button, opening))) return;
    const typed = this.#form.read();
    if (!typed || !this.#card) return;
    const { url, method, refresh } = this.settings;
    void runCommand({
      url: url(this.#card),
      method,
      data: {
        ...this.#holder?.chosen,
        identifier: this.#card.id,
        // Somebody else may have it by now.
        employeeId: this.#card.employeeId,
        validFrom: typed["valid-from"],
        validTo: typed["valid-to"],
        isActiveInTheZone: Number(typed["active-card"]),
      },
      button,
      opening,
      refused: (code) => {
        if (opening.isOpen()) this.#holder?.refuse?.(code);
        orReload(opening, refresh)(code);
      },
      refresh,
    });
  }
}
