/**
 * In a fire the doors are held open. An operator's command would take one out of the evacuation, and leave it locked
 * afterwards.
 */
import { RouteMatcher } from "../utils/routeMatcher.ts";
import type { Outcome } from "./outcome.ts";

/**
 * What commands equipment, or takes it out of reach of the evacuation. Leaving fire mode must stay possible, and so must
 * switching something on, which has to open then: the routes of the switches refuse only to switch it off.
 */
export const LOCKED_ROUTES = [
  ["POST", "/converter/:convId/controller/:cntrlId/door"],
  ["PUT", "/controller/:id/params"],
  ["PUT", "/controller/:id/mode"],
  ["PUT", "/controller/:id/modeZones"],
  ["PUT", "/controller/:id/replace"],
  ["DELETE", "/converter/:convId/controller/:cntrlId"],
  ["PUT", "/converter/:id"],
  ["PUT", "/converter/:id/replace"],
  ["DELETE", "/converter/:id"],
  ["POST", "/import"],
] as const;

const lockedRoutes = new RouteMatcher<true>();
for (const [method, path] of LOCKED_ROUTES) lockedRoutes.add(method, path, true);

export function isLockedRoute(method?: string | null, path?: string | null): boolean {
  if (!method || !path) return false;
  return lockedRoutes.find(method.toUpperCase(), path.replace(/(?<=.)\/$/, "")) ?? false;
}

export function lockedByFire(method: string, path: string): Outcome {
  return {
    key: "FIRE_MODE_CONTROL_LOCKED",
    details: ` REQUEST: [${method} ${path}]`,
    data: { fireLock: true },
  };
}

export function isFireMode(deviceManager: { getMode(): string } | null | undefined): boolean {
  return deviceManager?.getMode() === "FIRE";
}

/** Whether the controller itself reports evacuation. */
export function isControllerInFire(controller: { readonly fireState: number } | null | undefined): boolean {
  return controller?.fireState === 1;
}
