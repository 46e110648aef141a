import { join } from "node:path";
import compression from "compression";
import cors from "cors";
import express, { type Express, type RequestHandler } from "express";
import qs from "qs";
import { __ResponseAction } from "../core/global.ts";
import type { LanguagePacks } from "../core/LanguageClass.ts";
import type { Core } from "../core/registry.ts";
import { Routes } from "../routes/index.ts";
import { runtimeDir, serverRoot } from "../utils/runtimeDir.ts";
import { fireModeLockMiddle, isAutheenticated, refuseOtherPages } from "./access.ts";
import { bodyParsersBySession } from "./bodies.ts";
import { clientAddress } from "./clientAddress.ts";
import { protectiveHeaders } from "./headers.ts";
import { logins } from "./logins.ts";
import { defaultRoute, errorHandlerMiddle, keepErrors } from "./replies.ts";
import { countRequest, statusPage } from "./statusPage.ts";

/**
 * Served one by one: the access rules judge a path as it was sent, and decoded it could lead out of one of them to the
 * reports, which lie beside them.
 */
const pictureFolders = ["/uploads/user-avatar", "/uploads/employees-avatar"];

/** Every request passes these steps from top to bottom until one answers. */
export function buildPipeline(core: Core, languages: LanguagePacks): Express {
  const app = express();
  app.set("case sensitive routing", true);
  app.set("query parser", parseQuery);
  app.set("json replacer", keepErrors);
  // Anywhere else express itself would send the stack of an error that no reply could be made of.
  app.set("env", "production");

  app.use(countRequest);
  app.use(protectiveHeaders);
  app.use(compression());
  app.use(pages());
  app.use(logins);
  app.use(handOver(core, languages));
  app.use(cors());
  app.use(isAutheenticated);
  app.use(refuseOtherPages);
  app.use(fireModeLockMiddle);
  app.use(bodyParsersBySession());
  app.get("/status", statusPage);
  for (const folder of pictureFolders) app.use(folder, express.static(join(runtimeDir(), folder)));
  app.use(Routes);
  app.use(errorHandlerMiddle);
  app.use(defaultRoute);
  return app;
}

/** Their files all have an ending. To look for the other paths on the disk would cost as much as all other steps. */
function pages(): RequestHandler {
  const serve = express.static(join(serverRoot, "public"));
  return (request, response, next) =>
    request.path === "/" || request.path.includes(".") ? serve(request, response, next) : next();
}

/** A table sends six fields for each of its columns, more than the parser takes by default. */
function parseQuery(text: string): unknown {
  return qs.parse(text, { arrayLimit: 1000, parameterLimit: 10_000 });
}

function handOver(core: Core, languages: LanguagePacks): RequestHandler {
  return (request, response, next) => {
    request.core = core;
    request.lang = languages;
    request.from = clientAddress(request);
    const client = { address: request.from };
    // What a request has set going, such as the polling of a new converter, runs on without it.
    response.once("close", () => {
      client.address = null;
    });
    __ResponseAction.serve(client, next);
  };
}
