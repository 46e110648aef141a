import { whileBusy } from "../../../runtime/busy.ts";
import { openingOf } from "../../../runtime/dialogs.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { ShowMessage } from "../../../runtime/messages.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { drawReplaceDialog, type StoredDevice } from "../replaceDialog.ts";
import { controllers, RefreshController } from "./list.ts";
import { OpenNewControllerModal } from "./memory.ts";
import type { ControllerRecord } from "./record.ts";

const REPLACE_TIMEOUT_MS = 25_000;

const dialog = find<HTMLDialogElement>("#replace-controllers-modal");

/** A controller that was found on a bus comes into the system, on its own or in the place of another. */
export function startNewcomers(): void {
  controllers.onClick("j-btn-add", AddController);
  controllers.onClick("j-btn-replace", OpenModalReplaceController);
}

interface Added {
  id: number;
  serial: string | null;
  type: string | null;
  offerMaintenance: boolean;
}

function AddController(controller: ControllerRecord, button: HTMLElement): Promise<void> {
  return controllers.hold(() =>
    whileBusy(button, async () => {
      const { ok, reply } = await QueryAjax<Added>({
        url: `converter/${controller.converter.id}/controller`,
        method: "POST",
        data: controller,
        timeout: 5000,
      });
      if (!ok) return;
      ShowMessage("success", reply.messageCode, "ok");
      if (reply.data?.offerMaintenance) OpenNewControllerModal(reply.data);
      await RefreshController();
    }),
  );
}

async function OpenModalReplaceController(controller: ControllerRecord, button: HTMLElement): Promise<void> {
  const draw = (candidates?: readonly StoredDevice[]) =>
    drawReplaceDialog(dialog, {
      texts: LANG_FILE.controllers.replaceModal,
      found: controller,
      candidates,
      replace: ({ id }) => ReplaceController(id, controller),
    });
  draw();
  dialog.showModal();
  const isSameOpening = openingOf(dialog);
  const { ok, reply } = await controllers.hold(() =>
    whileBusy(button, () =>
      QueryAjax<StoredDevice[]>({
        url: `converter/${controller.converter.id}/controllers/inSystem`,
        method: "GET",
        timeout: REPLACE_TIMEOUT_MS,
      }),
    ),
  );
  if (!isSameOpening()) return;
  if (ok && reply.data) draw(reply.data);
  else dialog.close();
}

function ReplaceController(id: number, controller: ControllerRecord): Promise<boolean> {
  return controllers.hold(async () => {
    const { ok, reply } = await QueryAjax({
      url: `controller/${id}/replace`,
      method: "PUT",
      data: controller,
      timeout: REPLACE_TIMEOUT_MS,
    });
    if (!ok) return false;
    ShowMessage("success", reply.messageCode, "ok");
    await RefreshController();
    return true;
  });
}
