import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import type { RequestHandler } from "express";
import { isFireMode, isLockedRoute, lockedByFire } from "../core/fireModeLock.ts";
import { __ResponseAction } from "../core/global.ts";
import { ModuleLog } from "../core/moduleLog.ts";
import type { Core } from "../core/registry.ts";
import { HttpRestResponse, HttpRestResponseBySM } from "../utils/response.ts";
import { senderOf } from "./logins.ts";

const loginFree = /^\/(login(\/[^/]+)?|register|langs(\/[^/]+)?|version)$/;

export const isAutheenticated: RequestHandler = ({ path, method, user, core }, _response, next) => {
  if (loginFree.test(path.replace(/(?<=.)\/$/, ""))) return next();
  if (!user) return next(new HttpRestResponse(401, "Unauthorized user", "UNAUTH_USER", {}));
  const access = core.SystemUser?.routeList.checkAccess(user.role, method, path);
  if (access?.status === "OK") return next();
  const message = access?.message ?? "The access rules are not ready.";
  next(new HttpRestResponse(403, message, "FORBIDDEN", access));
};

/**
 * The status with which a socket is refused, unless it comes from the server's own pages and its sender may read the
 * path. It has a port of its own, so that only the host is the same.
 */
export async function socketRefusal(
  { SystemUser }: Core,
  path: string,
  handshake: IncomingMessage,
): Promise<401 | 403 | undefined> {
  const user = await senderOf(handshake);
  if (!user) return 401;
  const { origin = "", host } = handshake.headers;
  const isOwnPage = hostOf(origin) !== undefined && hostOf(origin) === hostOf(`http://${host}`);
  const access = SystemUser?.routeList.checkAccess(user.role, "GET", path);
  return isOwnPage && access?.status === "OK" ? undefined : 403;
}

function hostOf(origin: string): string | undefined {
  return URL.canParse(origin) ? new URL(origin).hostname : undefined;
}

const readingMethods = new Set(["GET", "HEAD", "OPTIONS"]);

/** The browser sends the session along with requests from pages on other ports of this host, too. */
export const refuseOtherPages: RequestHandler = ({ method, user, headers }, _response, next) => {
  if (!user || readingMethods.has(method) || isFromOwnPage(headers)) return next();
  next(new HttpRestResponse(403, "The request comes from a page of another site", "FORBIDDEN", {}));
};

/** Over plain HTTP browsers name the site only to a server on their own machine, but the origin to all. */
function isFromOwnPage({ host, origin, "sec-fetch-site": site }: IncomingHttpHeaders): boolean {
  if (site) return site !== "same-site" && site !== "cross-site";
  return origin === undefined || origin.split("://")[1] === host;
}

/** In a fire the doors are opened by the system; nobody may command them from a browser. */
export const fireModeLockMiddle: RequestHandler = ({ path, method, user, core }, _response, next) => {
  if (!isLockedRoute(method, path) || !isFireMode(core.DeviceManager)) return next();
  const log = new ModuleLog("APP", user?.login || "-");
  const message = log.message("FIRE_MODE_LOCK", lockedByFire(method, path));
  __ResponseAction.systemLog(message);
  next(new HttpRestResponseBySM(message));
};
