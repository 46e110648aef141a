import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import type { RequestHandler } from "express";
import { isFireMode, isLockedRoute, lockedByFire } from "../core/fireModeLock.ts";
import { __ResponseAction } from "../core/global.ts";
import { ModuleLog } from "../core/moduleLog.ts";
import type { Core } from "../core/registry.ts";
import { loginOf } from "../routes/frame/read.ts";
import { HttpRestResponse, HttpRestResponseBySM } from "../utils/response.ts";
import { forwardedFor } from "./clientAddress.ts";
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

/** The status with which a socket is refused, unless it comes from the server's own pages and its sender may read the path. */
export async function socketRefusal(
  { SystemUser }: Core,
  path: string,
  handshake: IncomingMessage,
): Promise<401 | 403 | undefined> {
  const user = await senderOf(handshake);
  if (!user) return 401;
  const access = SystemUser?.routeList.checkAccess(user.role, "GET", path);
  return isForOwnPage(handshake) && access?.status === "OK" ? undefined : 403;
}

/** The socket has a port of its own, so that only the host is the same. A proxy has its own port for the pages, too. */
function isForOwnPage(handshake: IncomingMessage): boolean {
  const { origin = "", host } = handshake.headers;
  const [page, socket] = [origin, `http://${host}`].map((url) =>
    URL.canParse(url) ? new URL(url) : undefined,
  );
  if (!page || page.hostname !== socket?.hostname) return false;
  const port = page.port || (page.protocol === "https:" ? "443" : "80");
  return port === process.env.PORT || forwardedFor(handshake) !== undefined;
}

/** A link to it may stand anywhere, and does nothing but log in whoever holds its cookie. */
const loginLink = /^\/login\/[^/]+$/;

/**
 * The browser sends the session along with requests from pages of other sites, also those on other ports of this host. A
 * foreign form could even log it in as somebody else. The system's own pages were served before.
 */
export const refuseOtherPages: RequestHandler = ({ method, path, headers }, _response, next) => {
  if ((method === "GET" && loginLink.test(path)) || isFromOwnPage(headers)) return next();
  next(new HttpRestResponse(403, "The request comes from a page of another site", "FORBIDDEN", {}));
};

/** Over plain HTTP browsers name the site only to a server on their own machine, but the origin to all. */
function isFromOwnPage({ host, origin, "sec-fetch-site": site }: IncomingHttpHeaders): boolean {
  if (site) return site !== "same-site" && site !== "cross-site";
  return origin === undefined || origin.split("://")[1] === host;
}

/** In a fire the doors are opened by the system; nobody may command them from a browser. */
export const fireModeLockMiddle: RequestHandler = (request, _response, next) => {
  const { path, method, core } = request;
  if (!isLockedRoute(method, path) || !isFireMode(core.DeviceManager)) return next();
  const log = new ModuleLog("APP", loginOf(request));
  const message = log.message("FIRE_MODE_LOCK", lockedByFire(method, path));
  __ResponseAction.systemLog(message);
  next(new HttpRestResponseBySM(message));
};
