/*
 * Runs the three-step editor that creates or changes an access zone. An opening, for a new zone or
 * for one fetched by id, ends in #show, which remembers it in #opened and fills the details, the
 * controllers and the hours before the first step appears. The parent list and the inheritance box
 * together decide whether the zone has hours of its own, and #showTimeZones must run whenever
 * either changes. #save gathers the three parts into one request and reloads the tree afterwards.
 */
import { html, render } from "lit-html";
import type { EditedZone } from "../../../src/routes/mangment/objectsController.ts";
import { whileBusy } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import type { Opening } from "../../runtime/dialogs.ts";
import { find, onClick } from "../../runtime/dom.ts";
import { Form, markField } from "../../runtime/forms.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { ShowMessage } from "../../runtime/messages.ts";
import { anyText, filled } from "../../runtime/readers.ts";
import { getRecord } from "../../runtime/requests.ts";
import { hexOf, rgbOf } from "../../runtime/swatches.ts";
import { EditorView } from "../../widgets/editorView.ts";
import { moneyText, startMoneyField } from "../../widgets/money.ts";
import { offerReload } from "../../widgets/outdatedRecord.ts";
import type { RecordTree } from "../../widgets/recordTree.ts";
import { Steps } from "../../widgets/steps.ts";
import { offerParents, startParentList } from "../../widgets/treeLists.ts";
import { ControllerChoice } from "./controllers.ts";
import type { Zone } from "./list.ts";
import { hourlyRate, isRateTooLarge } from "./rate.ts";
import { TimeZoneFields } from "./timeZones.ts";

/** The colours by their names in the dictionary. */
const swatches = {
  azure: "rgb(69, 170, 242)",
  indigo: "rgb(101, 116, 205)",
  purple: "rgb(165, 94, 234)",
  pink: "rgb(246, 109, 155)",
  red: "rgb(205, 32, 31)",
  orange: "rgb(253, 150, 68)",
  yellow: "rgb(241, 196, 15)",
  lime: "rgb(123, 210, 53)",
  green: "rgb(94, 186, 0)",
  teal: "rgb(43, 203, 186)",
};
/**
 * Stands in the colour field when a zone has no colour or an empty one.
 */
const NEW_ZONE_COLOUR = "rgb(220, 223, 226)";

/**
 * Looked up while the module loads, before lang-ready, so the box must already be in the page by
 * then.
 */
const box = find(".j-add-object-box");

/** Three steps: what the zone is, which controllers stand at its doors, and its hours. */
export class ZoneEditor {
  readonly #view = new EditorView();
  readonly #details = new Form(box, {
    "parent-object": anyText,
    "object-name": filled,
    "entity-rate": hourlyRate,
    // Blanks alone make an empty comment, which is accepted, unlike in the name field.
    comment: (typed) => typed.trim(),
    "color-object": rgbOf,
  });
  readonly #controllers = new ControllerChoice(find(".j-object-controllers", box));
  readonly #timeZones = new TimeZoneFields(find(".j-object-time-zones", box));
  readonly #steps: Steps;
  /** What is saved, and under which id unless it's new. */
  #opened?: { opening: Opening; zone: Partial<EditedZone>; opener: HTMLElement };

  constructor(private readonly zones: RecordTree<Zone>) {
    const { added } = LANG_FILE.objects;
    this.#steps = new Steps(find("form", box), {
      steps: [
        { title: added.objectDetails, help: added.objectDetailsInfo, isDone: () => this.#areDetailsDone() },
        { title: added.objectControllers, help: added.objectControllersInfo },
        { title: added.objectTimeZones, help: added.objectTimeZonesInfo },
      ],
      onSave: (button) => this.#save(button),
    });
    render(Object.entries(swatches).map(swatch), find(".j-swatches", box));
    this.#listen();
  }

  #listen(): void {
    // Parent 0 is the top of the tree; the button in a zone's row passes that zone's id instead.
    onClick(find(".j-add-object-btn"), (button) => this.#add(0, button));
    onClick(find(".j-back-to-objects-list"), this.#view.close);
    this.zones.onClick("j-btn-add-child", ({ id }, button) => this.#add(id, button));
    this.zones.onClick("j-btn-edit", ({ id }, button) => this.#edit(id, button));
    startParentList(this.#parents);
    this.#parents.addEventListener("change", () => this.#showTimeZones());
    this.zones.onNews = () => offerParents(this.#parents, this.zones.records, this.#opened?.zone.id);
    this.#inheritance.addEventListener("change", () => this.#showTimeZones());
    // Whoever sets hours wants none of a parent, even if it's chosen later.
    find(".j-object-time-zones", box).addEventListener("change", () => {
      // Setting checked from code fires no change event, so #showTimeZones doesn't run here. It
      // needn't, since the hours that were just edited are in view.
      this.#inheritance.checked = false;
    });
    const rate = this.#details.field("entity-rate");
    startMoneyField(rate);
    rate.addEventListener("keyup", () => this.#warnOfRate());
  }

  /**
   * A new zone starts with nothing but its parent. Having no id is what makes #save create a zone
   * instead of changing one.
   */
  #add(parentId: number, button: HTMLElement): void {
    this.#show({ parentId }, this.#view.open(button), button);
  }

  async #edit(id: number, button: HTMLElement): Promise<void> {
    // The view is opened before the request, so that the answer can be checked against this very
    // opening.
    const opening = this.#view.open(button);
    const zone = await whileBusy(button, () => getRecord<EditedZone>(`object/${id}/params`));
    // Nothing is shown when no record came, or when the user has gone elsewhere in the meantime.
    if (zone && opening.isOpen()) this.#show(zone, opening, button);
  }

  /**
   * Every field is set anew here, because one form serves all zones and would otherwise keep
   * values of the one opened before.
   */
  #show(zone: Partial<EditedZone>, opening: Opening, opener: HTMLElement): void {
    const { id, parentId, name, rate, comment, color, controllers, periods, isPeriodInheritance } = zone;
    this.#opened = { opening, zone, opener };
    const { edit, added } = LANG_FILE.objects;
    find(".j-editor-title", box).textContent = id ? edit.title : added.title;
    // The options have to be there before fill() picks one of them.
    offerParents(this.#parents, this.zones.records, id);
    // Only a missing rate leaves its field empty: null gives "", while 0 goes through moneyText. A
    // missing parent becomes 0, the top of the tree.
    this.#details.fill({
      "parent-object": parentId ?? 0,
      "object-name": name,
      "entity-rate": rate == null ? "" : moneyText(rate),
      comment,
      "color-object": hexOf(color || NEW_ZONE_COLOUR),
    });
    // A stored rate above the limit is marked as soon as the zone opens, not only after typing.
    this.#warnOfRate();
    // Its swatch follows.
    this.#details.field("color-object").dispatchEvent(new Event("change", { bubbles: true }));
    // Not awaited: the zone's own controllers are drawn before the request starts, so the editor
    // can appear without the free ones.
    void this.#controllers.open(opening.isOpen, controllers);
    this.#timeZones.show(periods);
    // Only an explicit false unticks the box, so a new zone, where the value is undefined, starts
    // out inheriting.
    this.#inheritance.checked = isPeriodInheritance !== false;
    // Reads the parent and the inheritance box, so it has to follow the setting of both.
    this.#showTimeZones();
    this.#view.show();
    this.#steps.show(1);
  }

  get #parents(): HTMLSelectElement {
    return this.#details.field("parent-object");
  }

  get #inheritance(): HTMLInputElement {
    return find("[name=is-period-inheritance]", box);
  }

  /** At the top of the tree there is nobody to inherit from. */
  get #hasParent(): boolean {
    // The value of a select is a string, hence the comparison with "0" and not with the number.
    return this.#parents.value !== "0";
  }

  /**
   * The box may stay ticked while the zone stands at the top of the tree, where it's hidden and
   * counts for nothing. Choosing a parent again brings the tick back into effect.
   */
  get #isInherited(): boolean {
    return this.#hasParent && this.#inheritance.checked;
  }

  #showTimeZones(): void {
    find(".j-inheritance", box).hidden = !this.#hasParent;
    find(".j-object-time-zones", box).hidden = this.#isInherited;
  }

  #warnOfRate(): void {
    const field = this.#details.field("entity-rate");
    if (isRateTooLarge(field.value)) markField(field, LANG_FILE.objects.added.objectRateTooLarge);
  }

  #areDetailsDone(): boolean {
    if (this.#details.read()) return true;
    // One message at most: a missing name is reported before a rate that is too large.
    if (!this.#details.field("object-name").value.trim()) ShowMessage("error", "EMPTY_INPUT");
    else if (isRateTooLarge(this.#details.field("entity-rate").value))
      ShowMessage("error", "ENTITY_RATE_TOO_LARGE");
    return false;
  }

  #save(button: HTMLElement): void {
    const details = this.#details.read();
    // Inherited hours are hidden, so a field among them that can't be read must not block saving.
    // Hours of the zone's own have to be readable, and isReadable() is asked only for those.
    if (!details || !this.#opened || !(this.#isInherited || this.#timeZones.isReadable())) return;
    const { opening, opener, zone } = this.#opened;
    const { id, updatedAt } = zone;
    void runCommand({
      url: id ? `object/${id}` : "object",
      method: id ? "PUT" : "POST",
      data: {
        info: {
          name: details["object-name"],
          rate: details["entity-rate"],
          comment: details.comment,
          color: details["color-object"],
          parentId: details["parent-object"],
          isPeriodInheritance: this.#isInherited,
        },
        controllers: this.#controllers.read(),
        timeZones: this.#timeZones.read(),
        updatedAt,
      },
      button,
      opening,
      // Only a stored zone whose editor is still open can be offered again. The callback passes
      // the same id and opener to #edit, which fetches the record afresh and fills the form from
      // it.
      refused: (code) => id && opening.isOpen() && offerReload(code, () => this.#edit(id, opener)),
      refresh: () => this.zones.reload(),
    });
  }
}

/**
 * The name only finds the label in the dictionary; the value of the radio button is the colour
 * itself.
 */
function swatch([name, colour]: [string, string]) {
  const { colors } = LANG_FILE.objects.added;
  return html`<input
    type="radio"
    name="color"
    value=${colour}
    aria-label=${colors[name as keyof typeof colors]}
    style="--colour: ${colour}"
  />`;
}
