import { randomBytes } from "node:crypto";
import type { IncomingMessage } from "node:http";
import { setTimeout as delay } from "node:timers/promises";
import { TLSSocket } from "node:tls";
import { type Request, type RequestHandler, type Response, Router } from "express";
import session from "express-session";
import passport from "passport";
import { Strategy as CustomStrategy } from "passport-custom";
import { Strategy as LocalStrategy } from "passport-local";
import { isOutage } from "../models/database/outage.ts";
import { models } from "../models/index.ts";
import type { UserRecord } from "../models/user.ts";
import { cookieOf, overHttps } from "../routes/frame/read.ts";
import { Log } from "../utils/logger.ts";
import { type BasicResponse, failure, isOk } from "../utils/response.ts";
import { Sessions } from "./sessions.ts";

const log = new Log("APP", undefined);

/** Whoever logs in while the database hangs learns it before the page gives up. */
const CHECK_LIMIT_MS = 5000;

type Done = (error: unknown, user?: Express.User | false) => void;

/** They live in the server's memory and end with the browser or the process. */
const sessions = new Sessions();

export const logins = Router();

passport.serializeUser((user, done) => models.User.serializeUser(user, done));
passport.deserializeUser((stored: Express.User, done) => models.User.deserializeUser(stored, done));
passport.use(
  new LocalStrategy({ usernameField: "login" }, (login, password, done) =>
    logIn("login", models.User.authenticate(login, password), done, login),
  ),
);
passport.use(
  "loginByAuthLink",
  new CustomStrategy(({ params }, done) =>
    logIn("Login by link", models.User.authByLink(String(params.link)), done),
  ),
);

/**
 * Other programs on this host share its cookies, and many call theirs "session". Former versions had another name: a browser
 * may still hold theirs from HTTPS, which can't be replaced over HTTP.
 */
const COOKIE = "tessaro-session";
const plainSessions = sessionsBy(COOKIE);
const secureSessions = sessionsBy(overHttps(COOKIE));
logins.use((request, response, next) => sessionsOf(request).open(request, response, next));
logins.use(passport.session());

function sessionsOf({ socket }: IncomingMessage) {
  return socket instanceof TLSSocket ? secureSessions : plainSessions;
}

function sessionsBy(name: string): { name: string; open: RequestHandler } {
  const open = session({
    // This store has no `touch`: the layer would send each reply in two parts to put off an end that these sessions don't have.
    store: sessions,
    name,
    secret: process.env.SESSION_SECRET || randomBytes(32).toString("hex"),
    resave: false,
    // An empty session for each request without a cookie would fill the memory.
    saveUninitialized: false,
    cookie: { httpOnly: true, sameSite: "lax", secure: "auto" },
  });
  return { name, open };
}

/** The session of a request, if somebody is logged in there. Only whoever has its cookie knows the id. */
export function findLogin(request: IncomingMessage): string | undefined {
  const cookie = cookieOf(request, sessionsOf(request).name);
  const [, id] = /^s%3A([\w-]+)/.exec(cookie ?? "") ?? [];
  return id && sessions.has(id) ? id : undefined;
}

/** Who sends a request that the pipeline doesn't see, such as the handshake of a socket. */
export function senderOf({ headers, socket }: IncomingMessage): Promise<Express.User | undefined> {
  const request = { method: "GET", url: "/", headers, socket } as Request;
  return new Promise((resolve, reject) => {
    logins(request, {} as Response, (error) => (error ? reject(error) : resolve(request.user)));
  });
}

async function logIn(
  how: string,
  check: Promise<BasicResponse<UserRecord>>,
  done: Done,
  login?: string,
): Promise<void> {
  const away = failure("UNEXPTED_ERROR", "The database doesn't answer.");
  const result = await Promise.race([check, delay(CHECK_LIMIT_MS, away, { ref: false })]);
  const who = login === undefined ? "" : `  LOGIN: [${login}]`;
  const details = `STATUS: [${result.status}] MESSAGE: [${result.message}]${who}`;
  if (isOk(result)) log.info(`${how} successfully. ${details}`);
  else
    log.error(
      `${how} failed. ${details}${result.data instanceof Error ? `  ERROR: [${result.data.message}]` : ""}`,
    );
  // Without the database nobody can tell whether the password is right.
  if (result.status === "UNEXPTED_ERROR") done(isOutage(result) ? away : result);
  else done(null, isOk(result) && result.data);
}
