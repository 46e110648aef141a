import { whileBusy } from "../../../runtime/busy.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { ShowMessage } from "../../../runtime/messages.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { DeviceList } from "../deviceList.ts";
import { interviewConvertersActive } from "../page.ts";
import { openRemoval } from "../removal.ts";
import { converterColumns } from "./columns.ts";
import { type ConverterRecord, tintOf } from "./record.ts";

export const converters = new DeviceList<ConverterRecord>(find(".j-converters-list"), {
  isActive: () => interviewConvertersActive,
  stopsOnFailure: true,
});

converters.onClick("j-switch-state", EditStateConverter);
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
function EditStateConverter({ id }: ConverterRecord, toggle: HTMLInputElement): Promise<void> {
  return whileBusy(toggle, async () => {
    const { ok, reply } = await QueryAjax({
      url: `converter/${id}/state`,
      method: "POST",
      data: new URLSearchParams({ state: toggle.checked ? "ACTIVE" : "DISACTIVE" }),
      timeout: 2000,
    });
    if (ok) {
      ShowMessage("success", reply.messageCode, "ok");
      await RefreshConverter();
    }
    toggle.checked = converters.rowOf(toggle)?.state === "ACTIVE";
  });
}
