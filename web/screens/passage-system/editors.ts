/*
 * Draws the cells of the door table that are edited in place and sends what is entered there.
 * Whether a cell shows its value or its form depends on the flag of that editor in `point.edited`,
 * so opening and closing go through changePoint like every other change of a row. A save waits for
 * the server before the new value gets into the row. A change of zones can lead on to EditState,
 * because a door that has lost its last zone is switched off as well.
 */
import { html } from "lit-html";
import { styleMap } from "lit-html/directives/style-map.js";
import type { ShownPassPoint } from "../../../src/routes/passageSystemController.ts";
import { runCommand } from "../../runtime/command.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { trunc } from "../../runtime/text.ts";
import { changePoint, type Editor, newPassPoint, type Point } from "./points.ts";
import { type Side, type ZoneOption, zonesFor } from "./zones.ts";

type Save = (form: HTMLFormElement, button: HTMLElement) => Promise<void>;

/** A value with the button that opens its editor, or the editor with the button that saves it. */
function editable(point: Point, editor: Editor, value: unknown, fields: unknown, save: Save) {
  const { edit, save: saving } = LANG_FILE;
  if (!point.edited?.[editor]) {
    // The button vanishes with the redraw, so the focus moves to the first field of the form that
    // takes its place.
    const open = () => changePoint(point, editing(editor, true), `.j-editor-${editor} :is(select, input)`);
    return html`
      <div class="point-value">
        ${value}
        <button class="btn btn-icon j-edit-${editor}" type="button" aria-label=${edit} data-tip @click=${open}>
          <i class="fe fe-edit"></i>
        </button>
      </div>
    `;
  }
  const submit = (event: SubmitEvent) => {
    // Otherwise the browser would submit the form itself and leave the page.
    event.preventDefault();
    // `currentTarget` is set only while the event is dispatched, so it is read here, before
    // anything is awaited. Enter in a field also submits through the save button, which is then
    // the submitter.
    if (event.submitter) void save(event.currentTarget as HTMLFormElement, event.submitter);
  };
  return html`
    <form class="point-editor j-editor-${editor}" @submit=${submit}>
      ${fields}
      <button class="btn btn-icon btn-primary" type="submit" aria-label=${saving} data-tip data-saves>
        <i class="fe fe-save"></i>
      </button>
    </form>
  `;
}

function editing(editor: Editor, isOpen: boolean) {
  // The other flags are copied, so two editors of one row can be open together: { name: true }
  // becomes { name: true, inside: true }.
  return ({ edited }: Point) => ({ edited: { ...edited, [editor]: isOpen } });
}

export function nameCell(point: Point) {
  const { name } = LANG_FILE.passageSystem.tablePointList;
  const stored = point.passPoint?.name ?? "";
  return editable(
    point,
    "name",
    html`<span>${trunc(stored || "-")}</span>`,
    html`<input class="form-control" name="name" autocomplete="off" aria-label=${name} .value=${stored} />`,
    (form, button) => ChangeName(point, form, button),
  );
}

async function ChangeName(point: Point, form: HTMLFormElement, button: HTMLElement): Promise<void> {
  const newName = find<HTMLInputElement>('[name="name"]', form).value.trim();
  // Spaces at the ends don't count: "Hall " against a stored "Hall" closes the editor without a
  // request.
  const isNew = newName !== (point.passPoint?.name ?? "").trim();
  const data = { controllerId: point.controller.id, newName };
  const saved = isNew && (await runCommand({ url: "passagePoints/name", method: "PUT", data, button }));
  const rename = ({ passPoint = newPassPoint }: Point) => ({ passPoint: { ...passPoint, name: newName } });
  // `now` is the row as it stands when the answer is there, so what changed in the meantime is
  // kept. The editor closes in any case, but the name is replaced only if it was saved.
  changePoint(
    point,
    (now) => ({ ...editing("name", false)(now), ...(saved && rename(now)) }),
    ".j-edit-name",
  );
}

export function sideCell(point: Point, side: Side) {
  const { [side]: label, zoneTitle, showTitle } = LANG_FILE.passageSystem.tablePointList;
  const { entityId, title, isActiveTitle } = (point.passPoint ?? newPassPoint)[side];
  const zones = zonesFor(side);
  // The first option has the id 0 and means no zone. It also stands in for an id that the list
  // doesn't hold.
  const zone = zones.find(({ id }) => id === entityId) ?? zones[0];
  // `?selected` sets the attribute, from which ChangeEntyti later tells through `defaultSelected`
  // whether the zone is still the one drawn.
  const option = ({ id, text, colour }: ZoneOption) => html`
    <option class="zone-text" style=${styleMap({ "--zone": colour })} value=${id} ?selected=${id === zone.id}>
      ${text}
    </option>
  `;
  const toggleTitle = ({ target }: Event) => {
    const flag = target as HTMLInputElement;
    if (flag.form) titleField(flag.form).disabled = !flag.checked;
  };
  // With the title "Gate" switched on and the zone "Hall" the text is "Gate(Hall)", with the title
  // off just "Hall". The fields get their values as attributes, so their defaults keep what was
  // drawn.
  return editable(
    point,
    side,
    html`
      <span class="zone-text" style=${styleMap({ "--zone": zone.colour })}>
        ${!point.passPoint ? "-" : isActiveTitle ? `${title ?? ""}(${zone.text})` : zone.text}
      </span>
    `,
    html`
      <select class="form-select" name="entityId" aria-label=${label}>${zones.map(option)}</select>
      <input
        class="form-control"
        name="title"
        autocomplete="off"
        aria-label=${zoneTitle}
        placeholder=${zoneTitle}
        value=${title ?? ""}
        ?disabled=${!isActiveTitle}
      />
      <label class="form-check">
        <input
          class="form-check-input"
          type="checkbox"
          name="is-active-title"
          ?checked=${isActiveTitle}
          @change=${toggleTitle}
        />
        <span class="form-check-label">${showTitle}</span>
      </label>
    `,
    (form, button) => ChangeEntyti(point, side, form, button),
  );
}

function titleField(form: HTMLFormElement): HTMLInputElement {
  return find('[name="title"]', form);
}

/** Sends what was changed alone: somebody else may have changed the rest since. */
async function ChangeEntyti(
  point: Point,
  side: Side,
  form: HTMLFormElement,
  button: HTMLElement,
): Promise<void> {
  // Looked up before the editor closes, since a form taken out of the table no longer has a row
  // around it.
  const toggle = form.closest("tr")?.querySelector<HTMLInputElement>(".j-switch-state");
  const zone = find<HTMLSelectElement>('[name="entityId"]', form);
  const title = titleField(form);
  const flag = find<HTMLInputElement>('[name="is-active-title"]', form);
  // A field that still equals its default goes out as undefined. If only the checkbox was flipped,
  // just `controllerId` and `isActiveTitle` have values. Choosing no zone sends 0, which differs
  // from undefined.
  const saved = await runCommand<ShownPassPoint>({
    url: `passagePoints/point/${side}`,
    method: "PUT",
    data: {
      controllerId: point.controller.id,
      entityId: zone.selectedOptions[0]?.defaultSelected ? undefined : Number(zone.value),
      title: title.value === title.defaultValue ? undefined : title.value,
      isActiveTitle: flag.checked === flag.defaultChecked ? undefined : flag.checked,
    },
    button,
  });
  if (!saved) return;
  const changed = changePoint(
    point,
    (now) => ({ ...editing(side, false)(now), passPoint: saved.data ?? now.passPoint }),
    `.j-edit-${side}`,
  );
  // Goes on only if the pass point is on and both sides are now empty, as when the inside loses
  // its zone and the outside had none.
  if (!changed?.passPoint?.state || !toggle || hasZone(changed)) return;
  // Between no zones nobody can pass.
  toggle.checked = false;
  // EditState takes the wanted state from the switch, so that had to be turned off first.
  await EditState(changed, toggle);
}

export function hasZone({ passPoint }: Point): boolean {
  // An id of 0 counts as no zone, just as null does.
  return Boolean(passPoint?.inside.entityId || passPoint?.outside.entityId);
}

/** The user has switched a pass point on or off. */
export async function EditState(point: Point, toggle: HTMLInputElement): Promise<void> {
  // The browser has already flipped the switch, so this is the wanted state, and its opposite is
  // what a failure restores.
  const state = toggle.checked;
  const saved = await runCommand({
    url: "passagePoints/state",
    method: "PUT",
    data: { controllerId: point.controller.id, state: Number(state) },
    button: toggle,
  });
  if (saved) changePoint(point, ({ passPoint = newPassPoint }) => ({ passPoint: { ...passPoint, state } }));
  else toggle.checked = !state;
}
