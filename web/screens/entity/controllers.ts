/*
 * Offers controllers as a table of checkboxes and reads back the ids of the ticked ones. An
 * opening draws twice into the same box: at once with the zone's own controllers, then again when
 * the list of free ones has arrived or failed to. The choice itself lives only in the checkboxes,
 * so read() reflects whatever is drawn and ticked at that moment.
 */
import { html, render } from "lit-html";
import { keyed } from "lit-html/directives/keyed.js";
import type { FreeController } from "../../../src/routes/mangment/objectsController.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { getList } from "../../runtime/requests.ts";
import { startArrowKeys } from "../../widgets/arrowKeys.ts";
import { nameWithHelp } from "../../widgets/cells.ts";

type Offered = Pick<FreeController, "id" | "name" | "type" | "serial" | "desc" | "inverseDirection">;

/** The controllers that a zone can have: its own, which are ticked at first, and those that belong to none. */
export class ControllerChoice {
  constructor(private readonly box: HTMLElement) {
    startArrowKeys(box, "[name=checked-controller]");
  }

  /** Its own are there at once, and the others come. */
  async open(isOpen: () => boolean, own: readonly Offered[] = []): Promise<void> {
    const { sLoadingRecords, sLoadFailed } = LANG_FILE.dataTablesLanguage;
    this.#draw(own, [], sLoadingRecords);
    const free = await getList<FreeController>("object/controllers/free");
    // The editor may have been closed or opened for another zone during the request, and a late
    // answer must not overwrite that one's table. A failed request still draws the zone's own
    // controllers.
    if (isOpen()) this.#draw(own, free ?? [], free ? LANG_FILE.objects.added.noControllers : sLoadFailed);
  }

  /**
   * The key is the own array itself. Both draws of one opening pass the same array, so lit keeps
   * the checkboxes and the ticks changed meanwhile. Another opening brings another array, even for
   * a new zone, where the default makes a fresh empty one, so no old tick survives.
   */
  #draw(own: readonly Offered[], free: readonly Offered[], empty: string): void {
    const { name, controllers, inversion } = LANG_FILE;
    const titles = ["", name, controllers.serial, inversion];
    // Own rows come first, so the free ones that arrive later are added behind them and don't
    // shift them.
    const rows = [...own.map((one) => row(one, true)), ...free.map((one) => row(one, false))];
    const table = html`
      <table class="zone-controllers">
        <thead>
          <tr>${titles.map((title) => (title ? html`<th scope="col">${title}</th>` : html`<td></td>`))}</tr>
        </thead>
        <tbody>${rows}</tbody>
      </table>
    `;
    // Each opening starts with boxes of its own.
    render(keyed(own, rows.length ? table : html`<p>${empty}</p>`), this.box);
  }

  read(): { id: number }[] {
    const ticked = this.box.querySelectorAll<HTMLInputElement>("[name=checked-controller]:checked");
    return Array.from(ticked, ({ value }) => ({ id: Number(value) }));
  }
}

function row({ id, name, type, serial, desc, inverseDirection }: Offered, isTicked: boolean) {
  const { inversion } = LANG_FILE;
  return html`
    <tr>
      <td>
        <input
          class="form-check-input"
          type="checkbox"
          name="checked-controller"
          value=${id}
          aria-label="${name ?? type} ${serial}"
          .checked=${isTicked}
        />
      </td>
      <td><div class="cell-main">${nameWithHelp(name ?? "-", desc)}</div><div>${type}</div></td>
      <td>${serial}</td>
      <td>
        <input class="form-check-input" type="checkbox" aria-label=${inversion} ?checked=${inverseDirection} disabled />
      </td>
    </tr>
  `;
}
