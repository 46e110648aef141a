import type { Request, Response } from "express";

const LOGIN_PAGE = "/login.html";

/** Whether a person has opened the address of a request in a browser. Pages and programs read the reply instead. */
export function isOpenedByPerson(request: Request): boolean {
  return request.method === "GET" && request.accepts(["json", "html"]) === "html";
}

/** Leads to the login page, which has a sentence for the refusal. */
export function redirectToLogin(response: Response, refusal: string): void {
  response.redirect(`${LOGIN_PAGE}?refusal=${refusal}`);
}

export function leadsToLogin(response: Response): boolean {
  return response.get("location")?.startsWith(LOGIN_PAGE) === true;
}
