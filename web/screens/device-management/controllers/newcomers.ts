import type { AddedController } from "../../../../src/routes/converterControllers.ts";
import { whileBusy } from "../../../runtime/busy.ts";
import { runCommand } from "../../../runtime/command.ts";
import { type Opening, openingOf } from "../../../runtime/dialogs.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { OpenNewControllerModal } from "../../../widgets/controllerMemory.ts";
import { drawReplaceDialog, type StoredDevice } from "../../../widgets/replacement.ts";
import { controllers, RefreshController } from "./list.ts";
import type { ControllerRecord } from "./record.ts";

const REPLACE_TIMEOUT_MS = 25_000;

/** A controller that was found on a bus comes into the system, on its own or in the place of another. */
export function startNewcomers(): void {
  controllers.onClick("j-btn-add", AddController);
  controllers.onClick("j-btn-replace", OpenModalReplaceController);
}

async function AddController(controller: ControllerRecord, button: HTMLElement): Promise<void> {
  const reply = await runCommand<AddedController>({
    url: `converter/${controller.converter.id}/controller`,
    method: "POST",
    data: controller,
    timeout: 5000,
    button,
    refresh: RefreshController,
  });
  if (reply?.data?.offerMaintenance) OpenNewControllerModal(reply.data, RefreshController);
}

async function OpenModalReplaceController(controller: ControllerRecord, button: HTMLElement): Promise<void> {
  const draw = (candidates?: readonly StoredDevice[]): HTMLDialogElement =>
    drawReplaceDialog("replace-controllers-modal", {
      texts: LANG_FILE.controllers.replaceModal,
      found: controller,
      candidates,
      replace: ({ id }, button) =>
        runCommand({
          url: `controller/${id}/replace`,
          method: "PUT",
          data: controller,
          timeout: REPLACE_TIMEOUT_MS,
          button,
          opening,
          refresh: RefreshController,
        }),
    });
  const dialog = draw();
  dialog.showModal();
  const opening: Opening = openingOf(dialog);
  const { ok, reply } = await whileBusy(button, () =>
    QueryAjax<StoredDevice[]>({
      url: `converter/${controller.converter.id}/controllers/inSystem`,
      method: "GET",
      timeout: REPLACE_TIMEOUT_MS,
    }),
  );
  if (!opening.isOpen()) return;
  if (ok && reply.data) draw(reply.data);
  else opening.close();
}
