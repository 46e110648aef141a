import { runCommand } from "../../../runtime/command.ts";
import { FIRE_MODE_LOCK } from "../../../runtime/fireMode.ts";
import { ShowMessage } from "../../../runtime/messages.ts";
import { trunc } from "../../../runtime/text.ts";
import { controllers } from "./list.ts";
import type { ControllerRecord } from "./record.ts";

/** Longer than the server keeps a command in its queue, so that it is the one to say what became of it. */
const TIMEOUT_MS = 12_000;

/** What the message of an opened door is called. */
const OPENED = "1";

export function startDoors(): void {
  controllers.onClick("j-btn-door", OpenTheDoor);
}

export async function OpenTheDoor(
  { id, converter, name, serial }: ControllerRecord,
  button: HTMLButtonElement,
): Promise<void> {
  // During an evacuation the door stands open, and a command would take it out of that.
  if (FIRE_MODE_LOCK) {
    ShowMessage("error", "FIRE_MODE_CONTROL_LOCKED");
    return;
  }
  await runCommand({
    url: `converter/${converter.id}/controller/${id}/door`,
    method: "POST",
    data: new URLSearchParams({ direction: button.dataset.direction ?? "" }),
    timeout: TIMEOUT_MS,
    button,
    message: OPENED,
    // Who has hit the wrong row sees it at once.
    about: trunc(name || `s/n: ${serial}`),
  });
}
