import type { RequestHandler } from "express";
import helmet from "helmet";

const directives = {
  // Photo verification talks to a socket on a port of its own.
  connectSrc: ["'self'", "ws:", "wss:"],
  // The pages send their forms by script. The browser itself would write what was typed into the address.
  formAction: ["'none'"],
};

/** Without its certificate the server speaks HTTP, and no browser may insist on HTTPS then. */
const overHttps = helmet({
  contentSecurityPolicy: { directives },
  strictTransportSecurity: { maxAge: 0 },
});

/** On plain HTTP nothing may send the browser to HTTPS: there is no such server. */
const overHttp = helmet({
  contentSecurityPolicy: { directives: { ...directives, upgradeInsecureRequests: null } },
  strictTransportSecurity: false,
  crossOriginOpenerPolicy: false,
  originAgentCluster: false,
});

export const protectiveHeaders: RequestHandler = (request, response, next) =>
  (request.secure ? overHttps : overHttp)(request, response, next);
