/*
 * Limits failed logins per `from` of the request, and refuses further ones with a redirect for
 * people or a 429 for programs.
 */
import { rateLimit } from "express-rate-limit";
import { isOpenedByPerson, leadsToLogin, redirectToLogin } from "./loginPage.ts";

const DEF_LOGIN_MAX_ATTEMPTS = 20;
const DEFAULT_WINDOW_MS = 15 * 60_000;

const TOO_MANY = "LOGIN_RATE_LIMIT_EXCEEDED";

/**
 * A missing, unreadable or zero setting gives NaN or 0, and so the default of 15 minutes.
 */
const windowMs = Number.parseInt(process.env.LOGIN_RATE_WINDOW_MS ?? "", 10) || DEFAULT_WINDOW_MS;

/** Counts the failed logins of each address, with a password or by a link, but no failure of the server itself. */
export const loginLimiter = rateLimit({
  windowMs,
  limit: DEF_LOGIN_MAX_ATTEMPTS,
  skipSuccessfulRequests: true,
  // A login refused by redirect has a status below 400, so its target must tell it from a success.
  requestWasSuccessful: (_request, response) =>
    response.statusCode >= 500 || (response.statusCode < 400 && !leadsToLogin(response)),
  keyGenerator: ({ from }) => from ?? "",
  standardHeaders: "draft-6",
  legacyHeaders: false,
  message: {
    code: 429,
    message: `Слишком много попыток входа. Повторите через ${Math.round(windowMs / 60_000)} мин.`,
    messageCode: TOO_MANY,
  },
  handler: (request, response, _next, { statusCode, message }) => {
    if (isOpenedByPerson(request)) redirectToLogin(response, TOO_MANY);
    else response.status(statusCode).send(message);
  },
});
