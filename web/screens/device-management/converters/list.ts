import { runCommand } from "../../../runtime/command.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { LiveTable } from "../../../widgets/liveTable.ts";
import { openRemoval } from "../../../widgets/removal.ts";
import { interviewConvertersActive } from "../page.ts";
import { converterColumns } from "./columns.ts";
import { updateConverter } from "./firmware.ts";
import { type ConverterRecord, tintOf } from "./record.ts";

export const converters = new LiveTable<ConverterRecord>(
  find(".j-converters-list"),
  () => interviewConvertersActive,
);

converters.onClick("j-switch-state", EditStateConverter);
converters.onClick("j-btn-firmware", (converter) => updateConverter(converter, RefreshConverter));
converters.onClick("j-del-conv-or-cont", ({ id, info, name }) =>
  openRemoval({
    title: LANG_FILE.converters.delete,
    url: `converter/${id}`,
    id,
    type: info.type,
    name,
    refresh: RefreshConverter,
  }),
);

export function GetConvertersList(): void {
  converters.build({
    url: "converters",
    id: "table-converters",
    name: "converters",
    columns: converterColumns(),
    key: ({ id }) => id,
    row: (converter) => ({ id: converter.id, class: tintOf(converter) }),
    emptyText: LANG_FILE.converters.empty,
  });
}

export function RefreshConverter(): Promise<void> {
  return converters.refresh();
}

/** The user has switched a converter on or off. */
async function EditStateConverter({ id }: ConverterRecord, toggle: HTMLInputElement): Promise<void> {
  await runCommand({
    url: `converter/${id}/state`,
    method: "POST",
    data: new URLSearchParams({ state: toggle.checked ? "ACTIVE" : "DISACTIVE" }),
    button: toggle,
    refresh: RefreshConverter,
  });
  toggle.checked = converters.rowOf(toggle)?.state === "ACTIVE";
}
