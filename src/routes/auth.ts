/*
 * Logs people in by name or by link, and out again. Both ways in meet in logIn, which asks a
 * passport strategy who it is, opens the session, notes the time of the login and returns an
 * Answer with the key for the journal. A link goes through followLink first, which looks it up and
 * settles the cases where somebody is logged in already. Logging out bypasses all that and answers
 * with a plain redirect.
 */
import type { Request, Response } from "express";
import passport from "passport";
import { models } from "../models/index.ts";
import { isOk } from "../utils/response.ts";
import { keepLinkKeys, linkKeysOf } from "./frame/linkCookie.ts";
import { loginLimiter } from "./frame/loginLimiter.ts";
import { isOpenedByPerson, redirectToLogin } from "./frame/loginPage.ts";
import { type Answer, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const INDEX_HTML = "/index.html";

export const router = createRouter();

// The limiter stands first, so a request that it stops never gets as far as authentication.
router.post(
  "/login",
  loginLimiter,
  keepLinkKeys,
  route("AUTH", "LOGIN", { journal: "always", user: "core" }, async (request, { response }) => {
    // This text is for the journal alone; the strategy reads the request itself. Anything but a
    // text is noted as empty.
    const login = typeof request.body.login === "string" ? request.body.login : "";
    if (request.user) return refusal("LOGIN_ALREADY_DONE", login);
    return logIn("local", request, response, login, ({ lang }) => ({ data: { lang } }));
  }),
);

/** Needs both keys of a link: the one in the address and the one that the link's browser holds. */
router.get(
  "/login/:link",
  loginLimiter,
  keepLinkKeys,
  route(
    "AUTH",
    "LOGIN_BY_USERS_AUTH_LINK",
    { journal: "always", console: "always", user: "core" },
    async (request, { response }) => {
      const answer = await followLink(request, response);
      // A reply is set only where the link has opened its page. The remaining answers are
      // refusals: a person is sent to the login page with the key, and other callers get the
      // answer itself.
      if (answer.reply || !isOpenedByPerson(request)) return answer;
      return { ...answer, reply: () => redirectToLogin(response, answer.key) };
    },
  ),
);

async function followLink(request: Request, response: Response): Promise<Answer> {
  const urlLink = request.params.link as string;
  const link = await models.UsersAuthLinks.findPresented({ urlLink }, linkKeysOf(request));
  if (link.status === "ERROR_NOT_FOUND")
    return { key: "LOGIN_BY_LINK_ERROR_NOT_FOUND_INCORRECT", data: null };
  // A link that isn't found is an ordinary answer, but other failures are thrown and left to
  // route.
  if (!isOk(link)) throw link;
  // A link without a page of its own leads to the index page. This is a function because logIn
  // calls it only after the session is open.
  const openPage = () => ({ reply: () => response.redirect(link.data.redirectPage || INDEX_HTML) });
  // Wall screens have such a link for a start page, and open it in each new window.
  if (request.user?.id === link.data.userId)
    return { key: "LOGIN_OK", details: ` LOGIN: [${request.user.login}]`, ...openPage() };
  // Somebody else's session isn't taken over by a link; that user has to log out first.
  if (request.user) return refusal("LOGIN_ALREADY_DONE", request.user.login);
  return logIn("loginByAuthLink", request, response, "", openPage);
}

router.get("/logout", (request, response, next) => {
  // The redirect waits until the session is destroyed, and if that fails the error goes to Express
  // instead.
  request.session.destroy((error) => (error ? next(error) : response.redirect("/login.html")));
});

/**
 * Failures end in an answer and aren't thrown. An error of the strategy is noted with its text, an
 * unknown user is refused under the login that was typed, and a session that can't be opened is
 * refused under the user's own login.
 */
async function logIn(
  strategy: string,
  request: Request,
  response: Response,
  login: string,
  welcome: (user: Express.User) => Partial<Answer>,
): Promise<Answer> {
  let user: Express.User | false;
  try {
    user = await authenticate(strategy, request, response);
  } catch (error) {
    return { key: "LOGIN_ERROR", details: ` ERROR: ${error}`, data: null };
  }
  if (!user) return refusal("LOGIN_ERROR_NOT_FOUND_INCORRECT", login);
  try {
    await openSession(request, user);
  } catch {
    return refusal("LOGIN_ERROR", user.login);
  }
  // Not awaited, so the answer doesn't wait for this write.
  void models.User.updateLastAuthorization(user.id);
  // A link comes with an empty login, so the name of the user it belongs to is noted instead.
  return { key: "LOGIN_OK", details: ` LOGIN: [${login || user.login}]`, ...welcome(user) };
}

function refusal(key: Answer["key"], login: string): Answer {
  return { key, details: ` LOGIN: [${login}]`, data: null };
}

function authenticate(strategy: string, request: Request, response: Response): Promise<Express.User | false> {
  return new Promise((resolve, reject) => {
    const decided = (error: unknown, user: Express.User | false) => (error ? reject(error) : resolve(user));
    // With a callback of its own passport neither replies nor opens a session, which is why logIn
    // calls openSession afterwards. Giving reject as next settles the promise also when passport
    // hands the request on, as it does for an unknown strategy; otherwise the request would hang.
    passport.authenticate(strategy, decided)(request, response, reject);
  });
}

function openSession(request: Request, user: Express.User): Promise<void> {
  return new Promise((resolve, reject) => {
    request.logIn(user, (error) => (error ? reject(error) : resolve()));
  });
}
