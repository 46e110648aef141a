import type { AddedController } from "../../../../src/routes/converterControllers.ts";
import { runCommand } from "../../../runtime/command.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { OpenNewControllerModal } from "../../../widgets/controllerMemory.ts";
import { openReplacement } from "../../../widgets/replacement.ts";
import { controllers, RefreshController } from "./list.ts";
import type { ControllerRecord } from "./record.ts";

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
    button,
    refresh: RefreshController,
  });
  if (!reply?.data?.offerMaintenance) return;
  await allDialogsClosed();
  OpenNewControllerModal(reply.data, RefreshController);
}

/** A dialog that comes by itself waits until no other one takes what is typed. */
async function allDialogsClosed(): Promise<void> {
  for (;;) {
    const dialog = document.querySelector("dialog[open]");
    if (!dialog) return;
    await new Promise((resolve) => dialog.addEventListener("closed", resolve, { once: true }));
  }
}

function OpenModalReplaceController(controller: ControllerRecord): void {
  openReplacement({
    id: "replace-controllers-modal",
    texts: LANG_FILE.controllers.replaceModal,
    found: controller,
    candidates: `converter/${controller.converter.id}/controllers/inSystem`,
    command: ({ id }) => ({ url: `controller/${id}/replace`, data: controller, refresh: RefreshController }),
  });
}
