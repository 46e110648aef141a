import { whileBusy } from "../../../runtime/busy.ts";
import { runCommand } from "../../../runtime/command.ts";
import { openingOf } from "../../../runtime/dialogs.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { LatestAnswer } from "../../../runtime/latest.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { drawReplaceDialog, type StoredDevice } from "../../../widgets/replacement.ts";
import { converters } from "./list.ts";
import type { ConverterRecord } from "./record.ts";

const TIMEOUT_MS = 25_000;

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
  // The list shows the change at its next reload.
  const replace = ({ id }: StoredDevice, button: HTMLElement) =>
    runCommand({
      url: `converter/${id}/replace`,
      method: "PUT",
      data: converter,
      timeout: TIMEOUT_MS,
      button,
      message: null,
      opening: openingOf(dialog),
    });
  const dialog = drawReplaceDialog("replace-converters-modal", {
    texts: LANG_FILE.converters.replaceModal,
    found: converter.info,
    candidates: reply.data,
    replace,
  });
  if (!dialog.open) dialog.showModal();
}
