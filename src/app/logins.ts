import { randomBytes } from "node:crypto";
import { Router } from "express";
import session from "express-session";
import passport from "passport";
import { Strategy as CustomStrategy } from "passport-custom";
import { Strategy as LocalStrategy } from "passport-local";
import { models } from "../models/index.ts";
import type { UserRow } from "../models/user.ts";
import { Log } from "../utils/logger.ts";
import { type BasicResponse, isOk } from "../utils/response.ts";

const log = new Log("APP", undefined);

/** Sessions live in the server's memory and end with the browser or the process. */
export function logins(): Router {
  passport.serializeUser((user, done) => models.User.serializeUser(user, done));
  passport.deserializeUser(models.User.deserializeUser(models));
  passport.use(new LocalStrategy({ usernameField: "login", passwordField: "password" }, byPassword));
  passport.use("loginByAuthLink", new CustomStrategy(byLink));

  const router = Router();
  router.use(
    session({
      secret: process.env.SESSION_SECRET || randomBytes(32).toString("hex"),
      resave: false,
      // An empty session for each request without a cookie would fill the memory.
      saveUninitialized: false,
      cookie: { httpOnly: true, sameSite: "lax", secure: "auto" },
    }),
  );
  router.use(passport.session());
  return router;
}

type Done = (error: unknown, user?: Express.User | false) => void;

async function byPassword(login: string, password: string, done: Done): Promise<void> {
  await logIn("login", () => models.User.authenticate(login, password), done, `  LOGIN: [${login}]`);
}

async function byLink(request: { params?: Record<string, string> }, done: Done): Promise<void> {
  await logIn("Login by link", () => models.User.authByLink(request.params?.link), done);
}

async function logIn(
  how: string,
  check: () => Promise<BasicResponse<UserRow>>,
  done: Done,
  suffix?: string,
): Promise<void> {
  try {
    const result = await check();
    const details = (login: string) =>
      `STATUS: [${result.status}] MESSAGE: [${result.message}]${suffix ?? `  LOGIN: [${login}]`}`;
    if (isOk(result)) {
      log.info(`${how} successfully. ${details(result.data.login)}`);
      done(null, result.data);
    } else {
      log.error(`${how} failed. ${details("")}`);
      done(null, false);
    }
  } catch (error) {
    log.critical(`Error when auth ${error}`);
    done(null, false);
  }
}
