import { runCommand } from "../../../runtime/command.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { LiveTable } from "../../../widgets/liveTable.ts";
import { openRemoval } from "../../../widgets/removal.ts";
import { interviewControllersActive } from "../page.ts";
import { controllerColumns } from "./columns.ts";
import { updateController } from "./firmware.ts";
import { type ControllerRecord, tintOf } from "./record.ts";

const NAME_COLUMN = 2;

export const controllers = new LiveTable<ControllerRecord>(
  find(".j-controllers-list"),
  () => interviewControllersActive,
);

controllers.onClick("j-switch-state", EditStateController);
controllers.onClick("j-btn-firmware", (controller) => updateController(controller, RefreshController));
controllers.onClick("j-del-conv-or-cont", ({ id, converter, type, name }) =>
  openRemoval({
    title: LANG_FILE.controllers.delete,
    url: `converter/${converter.id}/controller/${id}`,
    id,
    type,
    name,
    refresh: RefreshController,
  }),
);

/** Lists all controllers, or those of one converter. */
export function GetControllers(converterId?: number): void {
  controllers.build({
    url: converterId === undefined ? "controllers" : `converter/${converterId}/controllers`,
    id: "table-controllers",
    name: "controllers",
    columns: controllerColumns(),
    order: [NAME_COLUMN, "asc"],
    // A controller that comes into the system keeps its row, but not its number.
    key: ({ id, serial, converter }) => String(serial || `${converter.id}:${id}`),
    row: (controller) => ({ id: controller.id, class: tintOf(controller) }),
    emptyText: LANG_FILE.controllers.empty,
  });
}

export function RefreshController(): Promise<void> {
  return controllers.refresh();
}

/** The user has switched a controller on or off. */
async function EditStateController({ id }: ControllerRecord, toggle: HTMLInputElement): Promise<void> {
  await runCommand({
    url: `controller/${id}/state/${toggle.checked ? 1 : 0}`,
    method: "PUT",
    button: toggle,
    refresh: RefreshController,
  });
  toggle.checked = controllers.rowOf(toggle)?.state === "ACTIVE";
}
