import { whileBusy } from "../../../runtime/busy.ts";
import { find } from "../../../runtime/dom.ts";
import { LANG_FILE } from "../../../runtime/language.ts";
import { ShowMessage } from "../../../runtime/messages.ts";
import { QueryAjax } from "../../../runtime/requests.ts";
import { DeviceList } from "../deviceList.ts";
import { interviewControllersActive } from "../page.ts";
import { openRemoval } from "../removal.ts";
import { controllerColumns } from "./columns.ts";
import { type ControllerRecord, tintOf } from "./record.ts";

const NAME_COLUMN = 2;

export const controllers = new DeviceList<ControllerRecord>(find(".j-controllers-list"), {
  isActive: () => interviewControllersActive,
});

controllers.onClick("j-switch-state", EditStateController);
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
    key: ({ id, serial, converter }) => serial || `${converter.id}:${id}`,
    row: (controller) => ({ id: controller.id, class: tintOf(controller) }),
    emptyText: LANG_FILE.controllers.empty,
  });
}

export function RefreshController(): Promise<void> {
  return controllers.refresh();
}

/** The user has switched a controller on or off. */
function EditStateController({ id }: ControllerRecord, toggle: HTMLInputElement): Promise<void> {
  return controllers.hold(() =>
    whileBusy(toggle, async () => {
      const { ok, reply } = await QueryAjax({
        url: `controller/${id}/state/${toggle.checked ? 1 : 0}`,
        method: "PUT",
        timeout: 2000,
      });
      if (ok) {
        ShowMessage("success", reply.messageCode, "ok");
        await RefreshController();
      }
      toggle.checked = controllers.rowOf(toggle)?.state === "ACTIVE";
    }),
  );
}
