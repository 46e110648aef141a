import { isOk } from "../../utils/response.ts";
import { log } from "./log.ts";
import type { Controller } from "./types.ts";

export class ClearFlagsClass {
  constructor(readonly stored?: { clearMemory: boolean }) {}

  isHaveToReset(): boolean {
    return false;
  }

  resetAll(): void {}
}

/** Asks for a clear of all cards and zones. Until it can be carried out it is only remembered. */
export async function invokeClearAllresources({ props, services }: Controller): Promise<void> {
  const stored = await services.models.Controller.switchClearFlag(props.id, { clearMemory: true });
  if (!isOk(stored)) log.console("INVOKE_CLEAR_ALL_RESOURCES", "CLEAR_FLAG_WARN", ` ${stored}`);
}
