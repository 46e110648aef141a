import { whileBusy } from "../../../runtime/busy.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { LatestAnswer } from "../../../runtime/latest.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { drawReplaceDialog, type StoredDevice } from "../replaceDialog.ts";
import { converters } from "./list.ts";
import type { ConverterRecord } from "./record.ts";

const TIMEOUT_MS = 25_000;

const dialog = find<HTMLDialogElement>("#replace-converters-modal");
const openings = new LatestAnswer();

export function startConverterReplacement(): void {
  converters.onClick("j-btn-replace", OpenModalReplaceConverter);
}

async function OpenModalReplaceConverter(converter: ConverterRecord, button: HTMLElement): Promise<void> {
  const isWanted = openings.open();
  const { ok, reply } = await whileBusy(button, () =>
    QueryAjax<StoredDevice[]>({ url: "converters/inSystem", method: "GET", timeout: TIMEOUT_MS }),
  );
  if (!ok || !reply.data || !isWanted()) return;
  drawReplaceDialog(dialog, {
    texts: LANG_FILE.converters.replaceModal,
    found: converter.info,
    candidates: reply.data,
    replace: ({ id }) => ReplaceConverter(id, converter),
  });
  if (!dialog.open) dialog.showModal();
}

/** The list shows the change at its next reload. */
async function ReplaceConverter(id: number, converter: ConverterRecord): Promise<boolean> {
  const { ok } = await QueryAjax({
    url: `converter/${id}/replace`,
    method: "PUT",
    data: converter,
    timeout: TIMEOUT_MS,
  });
  return ok;
}
