import { invokeSyncIdentifiers } from "./fullWriteRequest.ts";
import { hasSerial } from "./scan.ts";
import { CORE } from "./syncLog.ts";
import type { Controller, Passport } from "./types.ts";

/**
 * Devices can change places while they are polled. Until the one at an address shows its passport it is given the cards of
 * another door, which then lacks them. So both get all of theirs anew.
 */
export function bringBackStrayCards(
  controllers: Iterable<Controller>,
  address: number | null,
  { serial }: Passport,
): void {
  if (address === null || !serial) return;
  const all = [...controllers];
  for (const owner of all) {
    if (!owner.unconfirmedAddresses.delete(address) || hasSerial(owner, serial)) continue;
    const receiver = all.find((one) => hasSerial(one, serial));
    for (const one of [owner, receiver]) if (one?.props.inSystem) writeAnew(one);
  }
}

/** A write that goes on has begun with what the other device held. */
function writeAnew(controller: Controller): void {
  if (controller.invokeIdentifiersFlag) controller.pendingIdentifiersSync = true;
  else invokeSyncIdentifiers(controller, undefined, CORE);
}
