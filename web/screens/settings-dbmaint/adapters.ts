/*
 * Lists the excluded adapters and lets the user bring back one of them or all. Both ways go
 * through the same steps: a DELETE request, then a new load of the list. The load also decides
 * whether the button for all of them can be used, so it has to run after each change.
 */
import { html, nothing } from "lit-html";
import type { ExcludedAdapter } from "../../../src/routes/excludedAdapters.ts";
import { switchOff } from "../../runtime/busy.ts";
import { runCommand } from "../../runtime/command.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { getList } from "../../runtime/requests.ts";
import { ShortTable } from "../../widgets/shortTable.ts";

const clearButton = find<HTMLButtonElement>(".j-excluded-adapters-clear");

/** USB devices that were taken for desktop readers, and are asked nothing any more. */
export function startAdapters(): void {
  const { excludedAdaptersEmpty, excludedAdaptersConfirmAll } = LANG_FILE.backupPage.DbMaint;
  const adapters = new ShortTable(find(".j-excluded-adapters"), {
    columns: columns(),
    emptyText: excludedAdaptersEmpty,
  });
  const load = async () => {
    await adapters.load(getList("excluded-adapters"));
    // The rows are read after the load has ended, so the button follows the new list: with no rows
    // it is off.
    switchOff(clearButton, !adapters.rows.length);
  };
  /** Somebody else may have changed the list: it is shown anew after a refusal too. */
  const bringBack = async (url: string, button: HTMLElement) => {
    // The list is asked for only after the DELETE has been answered. Started together, the load
    // could still bring the old rows.
    await runCommand({ url, method: "DELETE", button });
    await load();
  };
  // The serial number is encoded because it becomes a part of the path.
  adapters.onClick("j-excluded-adapters-remove", ({ serial }, button) =>
    bringBack(`excluded-adapters/${encodeURIComponent(serial)}`, button),
  );
  clearButton.addEventListener("click", () => {
    // Only the removal of the whole list asks for consent. A single row goes at once.
    if (confirm(excludedAdaptersConfirmAll)) void bringBack("excluded-adapters", clearButton);
  });
  void load();
}

function columns() {
  const texts = LANG_FILE.backupPage.DbMaint;
  return [
    { title: texts.excludedAdaptersSerial, cell: ({ serial }: ExcludedAdapter) => serial },
    {
      title: texts.excludedAdaptersPort,
      // Two ports appear as one text with a comma between them. An empty list joins to an empty
      // text, which is falsy, so the text for no port takes its place.
      cell: ({ ports }: ExcludedAdapter) =>
        ports.map(({ path }) => path).join(", ") || texts.excludedAdaptersPortNone,
    },
    { title: texts.excludedAdaptersConverter, cell: converterText },
    {
      title: "",
      width: 12,
      cell: () => html`
        <button class="btn j-excluded-adapters-remove" type="button">${texts.excludedAdaptersReturn}</button>
      `,
    },
  ];
}

function converterText({ converter }: ExcludedAdapter) {
  const { excludedAdaptersNoConverter, excludedAdaptersNotInList } = LANG_FILE.backupPage.DbMaint;
  // This return comes first because the lines below take the converter apart.
  if (!converter) return excludedAdaptersNoConverter;
  const { id, serial, inList } = converter;
  const warning = html`<span class="badge is-warning">${excludedAdaptersNotInList}</span>`;
  return html`S/N: ${serial} (id: ${id}) ${inList ? nothing : warning}`;
}
