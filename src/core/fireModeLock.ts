/** While the site is in fire mode, equipment is commanded by the doors' own fire logic, not over HTTP. */

export function isLockedRoute(_method: string, _path: string): boolean {
  return false;
}

export function isFireMode(_deviceManager: unknown): boolean {
  return false;
}

/** Whether the controller itself reports evacuation. */
export function isControllerInFire(controller: { readonly fireState: number } | null | undefined): boolean {
  return controller?.fireState === 1;
}
