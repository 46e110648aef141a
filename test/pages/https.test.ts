/*
 * Runs one API behind an HTTPS and an HTTP server under the same host name and signs in over each
 * in turn with a single browser. The browser keeps its cookies between the two, which is what
 * could make them disturb each other. Each round makes a login link, and at the end both links are
 * checked over HTTPS.
 */
import { once } from "node:events";
import type { IncomingMessage, RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { findLogin, senderOf } from "../../src/app/logins.ts";
import { createWebServer } from "../../src/utils/webServer.ts";
import { serveApi } from "../support/api.ts";
import { startBrowser } from "../support/browser.ts";
import { askForHttps } from "../support/https.ts";

/** From within the page: only there the browser itself decides which cookies it takes. */
function send(page: Page, method: string, path: string, data?: object) {
  // Without data, JSON.stringify gives undefined, so a GET is sent without a body.
  const headers = { "content-type": "application/json" };
  return page.evaluate(
    async ([path, init]) =>
      (await fetch(path, init)).json() as Promise<{ messageCode: string; data: { id: number } }>,
    [path, { method, headers, body: JSON.stringify(data) }] as const,
  );
}

test("who was signed in over HTTPS can sign in over HTTP, and whatever link was made works over HTTPS", async ({
  onTestFinished,
}) => {
  const api = await serveApi();
  onTestFinished(api.close);
  await api.send("POST", "/user", { login: "guard", password: "secret", role: "security" });
  // Browsers trust this machine's own names, and keep secure cookies for them over HTTP, too.
  const browser = await startBrowser("--host-resolver-rules=MAP site.test 127.0.0.1");
  onTestFinished(() => browser.close());
  const page = await browser.newPage({ ignoreHTTPSErrors: true });
  // Former versions have left these.
  const former = { value: "former", domain: "site.test", path: "/", secure: true };
  await page.context().addCookies(["connect.sid", "userLogin"].map((name) => ({ name, ...former })));

  // Holds the newest request, so that the functions that find the login can be tried on exactly
  // what the browser sent.
  let last = {} as IncomingMessage;
  const serve: RequestListener = (request, response) => {
    last = request;
    api.pipeline(request, response);
  };
  // HTTPS is asked for only while the first server is created. The one created in the loop's list
  // comes after the stop and speaks HTTP.
  const stopHttps = askForHttps();
  const secure = createWebServer(serve);
  stopHttps();
  const open = ({ server, protocol }: typeof secure) =>
    page.goto(`${protocol}://site.test:${(server.address() as AddressInfo).port}/version`);
  const links: number[] = [];
  const check = (id?: number) => send(page, "GET", `/link/check/${id}`);
  // HTTPS has to come first: its cookies must already be in the browser when the login over HTTP
  // follows.
  for (const web of [secure, createWebServer(serve)]) {
    await once(web.server.listen(0, "127.0.0.1"), "listening");
    onTestFinished(() => void web.server.close());
    await open(web);
    await send(page, "POST", "/login", { login: "root", password: "root password" });
    const { data } = await send(page, "POST", "/user/link/generation", { userId: 2 });
    links.push(data.id);
    expect(await check(data.id)).toMatchObject({ messageCode: "OK_VALID_LINK" });
    expect(last.headers.cookie).not.toContain("userLogin=former");
    expect(findLogin(last)).toBeDefined();
    expect(await senderOf(last)).toMatchObject({ login: "root" });
  }
  const response = await open(secure);
  for (const id of links) expect(await check(id)).toMatchObject({ messageCode: "OK_VALID_LINK" });
  // A max-age of 0 tells browsers to forget any rule to use HTTPS only, which would keep them from
  // the HTTP address.
  expect(response?.headers()["strict-transport-security"]).toMatch(/^max-age=0\b/);
});
