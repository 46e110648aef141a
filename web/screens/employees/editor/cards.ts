/*
 * Keeps the list of cards in the employee editor: which ones are shown, which are ticked, and what
 * is done to them there. open takes over the employee's own cards, ticks them, draws at once and
 * then loads the free cards to go behind them. Ticking, adding, editing, deleting and loading
 * change the private fields first and then redraw the list from them. On saving, the editor takes
 * the ids from ticked and heldBy, and has loadTicked look at the cards once more.
 */
import { html, render } from "lit-html";
import { guard } from "lit-html/directives/guard.js";
import { repeat } from "lit-html/directives/repeat.js";
import type { StoredCard } from "../../../../src/routes/mangment/identifiersController.ts";
import { whileBusy } from "../../../runtime/busy.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { LatestAnswer } from "../../../runtime/latest.ts";
import { mayCall } from "../../../runtime/menu.ts";
import { ShowMessage } from "../../../runtime/messages.ts";
import { getList, getRecord } from "../../../runtime/requests.ts";
import { instantText } from "../../../runtime/time.ts";
import { startArrowKeys } from "../../../widgets/arrowKeys.ts";
import { cardRow } from "../../../widgets/cardColumns.ts";
import { drowIdentifierCart } from "../../../widgets/cardDisplay.ts";
import { getEmMarine } from "../../../widgets/cardNumbers.ts";
import { DeleteCard, IdentifierDialog } from "../../../widgets/identifierDialog.ts";
import { drawAroundPointer } from "../../../widgets/listPlaces.ts";

/** So many cards are laid out together once they come into view. The browser's search finds the others all the same. */
const GROUP = 50;

/** The cards that an employee has or can get. The ticked ones are the employee's once the employee is saved. */
export class AvailableCards {
  readonly #dialog = new IdentifierDialog();
  readonly #list: HTMLElement;
  readonly #refreshButton: HTMLElement;
  /**
   * Tells the newest load from one that was overtaken, as the refresh button and open can both
   * start one.
   */
  readonly #loads = new LatestAnswer();
  /** Whether the employee is still the one whose editor is open. */
  #isOpen = () => false;
  /** The cards that the employee had at the opening, behind those that were added since. */
  #own: readonly StoredCard[] = [];
  /** None before they have come. */
  #free?: readonly StoredCard[];
  /**
   * Matters only while there is no free list: it then chooses between the failure text and the
   * loading text.
   */
  #hasFailed = false;
  /**
   * Holds ids, and may still hold that of a card deleted since. The getter ticked goes by the
   * listed cards, so read it there.
   */
  #ticked = new Set<number>();

  constructor(box: HTMLElement) {
    this.#list = find(".j-entries", box);
    startArrowKeys(this.#list, "[name=selected-card]", ".free-card");
    // Rows come and go with the drawing, so the listeners sit on the list itself. They learn the
    // card from the value of the checkbox or from data-id.
    this.#list.addEventListener("change", ({ target }) => {
      const { checked, value } = target as HTMLInputElement;
      if (checked) this.#ticked.add(Number(value));
      else this.#ticked.delete(Number(value));
      this.#draw();
    });
    this.#list.addEventListener("click", ({ target }) => {
      const button = (target as Element).closest("button");
      // A click beside the buttons gives NaN here, but without a button neither of the branches
      // below is taken.
      const id = Number(button?.closest<HTMLElement>(".free-card")?.dataset.id);
      if (button?.matches(".j-edit")) this.#edit(id, button);
      if (button?.matches(".j-del")) this.#delete(id, button);
    });
    this.#refreshButton = find(".j-refresh", box);
    this.#refreshButton.addEventListener("click", () => this.#load());
    find(".j-add-card", box).addEventListener("click", () => this.#add());
  }

  get ticked(): number[] {
    // The ids come in the order of the list, and one without a listed card falls out: with 4, 7
    // and 9 ticked and 7 deleted, 4 and 9 are left.
    return this.#cards.map(({ id }) => id).filter((id) => this.#ticked.has(id));
  }

  /** The cards that the employee had at the opening, without the ones that were deleted here. */
  heldBy(employeeId: number): number[] {
    // Cards added in the editor stand in #own as well, so it's employeeId that decides.
    return this.#own.filter((card) => card.employeeId === employeeId).map(({ id }) => id);
  }

  /**
   * The ticked cards as they are now, unless somebody else has got one since they were listed. A colleague may enter people,
   * too, and saving would take the card away again.
   */
  async loadTicked(employeeId?: number): Promise<StoredCard[] | undefined> {
    const cards: StoredCard[] = [];
    // The cards are fetched one after another, and the first that can't be had or is taken ends
    // it. With nothing ticked the result is an empty array, which is a success, unlike undefined.
    for (const id of this.ticked) {
      const card = await getRecord<StoredCard>(`identifier/${id}`);
      if (!card) return undefined;
      // For employee 12 a card held by 12 or by nobody passes, and one held by 15 is refused. A
      // new employee has no id, so a card with any holder is refused.
      if (card.employeeId && card.employeeId !== employeeId) {
        ShowMessage("error", "IDENTIFIER_OCCUPIED_BY_ANOTHER_ERROR", "error", {
          about: getEmMarine(card.number),
        });
        return undefined;
      }
      cards.push(card);
    }
    return cards;
  }

  /**
   * The fields of the former employee are replaced before the first drawing, or their cards and
   * ticks would show. Until the load is back, only the own cards are listed.
   */
  open(isOpen: () => boolean, own: readonly StoredCard[] = []): void {
    this.#isOpen = isOpen;
    this.#own = own;
    this.#free = undefined;
    this.#hasFailed = false;
    this.#ticked = new Set(own.map(({ id }) => id));
    this.#draw();
    void this.#load();
  }

  get #cards(): StoredCard[] {
    // A card added here can come again with a later free list. With 7 in #own and 7 and 9 free,
    // the result is 7 and 9. The ids must stay unique, as repeat uses them as keys.
    const own = new Set(this.#own.map(({ id }) => id));
    return [...this.#own, ...(this.#free ?? []).filter(({ id }) => !own.has(id))];
  }

  /** Those that were ticked stay ticked. */
  async #load(): Promise<void> {
    // Taken before the request goes out, so that an answer overtaken by a later load is dropped
    // and can't replace the newer list.
    const isNews = this.#loads.poll();
    const free = await whileBusy(this.#refreshButton, () => getList<StoredCard>("identifiers/free"));
    if (!isNews()) return;
    this.#hasFailed = !free;
    // A failed load keeps the free cards that were there.
    this.#free = free ?? this.#free;
    this.#draw();
  }

  #add(): void {
    // Remembered now, because open puts another function into the field for the next employee. A
    // card that is finished late would otherwise land in the wrong person's list, and ticked.
    const isOpen = this.#isOpen;
    this.#dialog.add((card) => {
      if (!isOpen()) return;
      this.#own = [card, ...this.#own];
      this.#ticked.add(card.id);
      this.#draw();
    });
  }

  #edit(id: number, button: HTMLElement): void {
    const change = (changed: StoredCard) => this.#change((card) => (card.id === id ? changed : card));
    void this.#dialog.edit(id, button, change, this.#isOpen);
  }

  #delete(id: number, button: HTMLElement): void {
    DeleteCard(id, button, () => this.#change((card) => (card.id === id ? [] : card)));
  }

  /**
   * Goes through both lists, since a card may stand in either. flatMap puts a returned card in the
   * place of the old one, and an empty array removes it.
   */
  #change(change: (card: StoredCard) => StoredCard | never[]): void {
    this.#own = this.#own.flatMap(change);
    this.#free = this.#free?.flatMap(change);
    this.#draw();
  }

  #draw(): void {
    const cards = this.#cards;
    const row = (card: StoredCard) => {
      const isTicked = this.#ticked.has(card.id);
      // guard compares by identity and skips the row while the card and its tick are the same. A
      // card altered in place would keep its old look, so it has to be replaced by a new object.
      return guard([card, isTicked], () => cardTemplate(card, isTicked));
    };
    // 120 cards make 3 groups of 50, 50 and 20, and the last one gets a --cards of 20. No cards
    // make no groups, and a text takes their place.
    const groups = Array.from({ length: Math.ceil(cards.length / GROUP) }, (_, place) => {
      const group = cards.slice(place * GROUP, (place + 1) * GROUP);
      return html`<div class="free-cards" style="--cards: ${group.length}">${repeat(group, ({ id }) => id, row)}</div>`;
    });
    const { employee, dataTablesLanguage } = LANG_FILE;
    const { sLoadFailed, sLoadingRecords } = dataTablesLanguage;
    const empty = this.#free ? employee.noCards : this.#hasFailed ? sLoadFailed : sLoadingRecords;
    const content = groups.length ? groups : html`<p class="choice-empty">${empty}</p>`;
    drawAroundPointer(this.#list, () => render(content, this.#list));
  }
}

/** There may be thousands of cards, so it's one template without others inside. */
function cardTemplate(card: StoredCard, isTicked: boolean) {
  const { edit, del, employee, identifiersManagement } = LANG_FILE;
  const { isGuest, validFrom, validTo } = identifiersManagement;
  const { id, class: look } = cardRow(card);
  const date = (time: number | null) => (time ? instantText(time) : "");
  // A button without the right to it is hidden and not left out, which spares a nested template.
  return html`
    <div class="free-card ${look}" data-id=${id}>
      <label class="form-check">
        <input class="form-check-input" type="checkbox" name="selected-card" value=${id} .checked=${isTicked} />
        ${drowIdentifierCart(card.number)}
      </label>
      <span data-title=${isGuest}>${card.isGuest ? employee.yes : employee.no}</span>
      <span data-title=${validFrom}>${date(card.validFrom)}</span>
      <span data-title=${validTo}>${date(card.validTo)}</span>
      <span class="cell-actions">
        <button
          class="btn btn-icon j-edit"
          type="button"
          aria-label=${edit}
          data-tip
          ?hidden=${!mayCall("PUT /identifier/:id")}
        >
          <i class="fe fe-edit"></i>
        </button>
        <button
          class="btn btn-icon j-del"
          type="button"
          aria-label=${del}
          data-tip
          data-deletes
          ?hidden=${!mayCall("DELETE /identifier/:id")}
        >
          <i class="fe fe-trash"></i>
        </button>
      </span>
    </div>
  `;
}
