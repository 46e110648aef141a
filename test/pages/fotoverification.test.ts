/*
 * Checks the page that shows on a card who passes a door now, and in a list who passed before.
 * People reach it in two ways, as a list over HTTP and one by one over a WebSocket. Most tests
 * control both: `listed` and `holdBack` decide what the list says and when it comes,
 * `replaceSocket` or `watchSockets` take over the socket, and `show` sends a passage through it. A
 * socket can only be taken over before it is opened, so these two leave the page first, and it is
 * loaded afterwards. The last test uses the real server and a simulated door.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page, Request, WebSocketRoute } from "playwright-core";
import { afterEach, beforeAll, expect, onTestFinished, test } from "vitest";
import en from "../../lang/en.json" with { type: "json" };
import type { Snapshot } from "../../src/routes/fotoVerificationController.ts";
import { holdBack, Pages, root } from "../support/pages.ts";
import { openYard } from "../support/yard.ts";

const PATH = "/fotoverification.html";
const EVENTS = "POST /fotoverification/event";
const CONNECTION = "GET /fotoverification/connection";
const CARD = "C2448A";

let pages: Pages;

beforeAll(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

/**
 * Takes a function, not a value, for it is called again until the expectation holds or ten seconds
 * are over.
 */
const soon = <T>(value: () => T) => expect.poll(value, { timeout: 10_000 });

const names = ["Anna Berg", "Bertram von Hohenstein-Wittelsbach", "Carla Eck", "Иванов Иван Иванович"];

/** Half past ten, at a door three hours ahead of UTC. */
const START = Date.UTC(2025, 2, 12, 10, 30);
/**
 * The door's own time is written as if it were UTC, so the real instant is three hours less: 10:30
 * at the door is 07:30 in UTC.
 */
const OFFSET = 3 * 3_600_000;

/**
 * Builds a passage whose details vary with its place, so that a list has long and short texts, and
 * places 4 and 9 have no photo. Higher places lie further back: place 3 is at 10:29:57. `time` is
 * taken out of the changes because `instant` is derived from it, and the rest is spread last, so a
 * test can still set an `instant` that disagrees with the clock.
 */
const snapshot = (
  place: number,
  { time = START - place * 1000, ...change }: Partial<Snapshot> = {},
): Snapshot => ({
  fullName: names[place % names.length] ?? "",
  shortName: null,
  sex: null,
  position: place % 3 ? "Mechanic" : "Head of the workshop for large machines",
  department: "Maintenance",
  personalNumber: String(100 + place),
  comment: place % 4 ? "" : "Carries tools",
  description: place % 2 ? "" : "Works on Sundays, too, and then comes with a helper",
  imgDist: place % 5 === 4 ? null : `./uploads/employees-avatar/${place % 3}.svg`,
  workZone: "Assembly hall",
  identifier: "000000C2448A",
  time,
  instant: (time ?? 0) - OFFSET,
  direction: place % 2,
  directionType: [8, 2, 3][place % 3] ?? 8,
  ...change,
});

/**
 * Place 0 is the latest, so the list runs from the newest to the oldest.
 */
const listed = (count: number) => ({
  code: 200,
  data: Array.from({ length: count }, (_, at) => snapshot(at)),
});

const FACE = '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="40"></svg>';

/** Faces that can be told apart. */
function drawFaces(): string {
  // The folder repeats the path that `imgDist` names, and its files 0 to 2 are the ones that
  // `snapshot` chooses by place. Whoever calls this removes the folder.
  const folder = mkdtempSync(join(tmpdir(), "tessaro-faces-"));
  mkdirSync(join(folder, "uploads/employees-avatar"), { recursive: true });
  for (const [place, colour] of ["#8ecae6", "#ffb703", "#95d5b2"].entries())
    writeFileSync(
      join(folder, `uploads/employees-avatar/${place}.svg`),
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 400" width="300" height="400">
        <rect width="300" height="400" fill="${colour}"/><circle cx="150" cy="160" r="80" fill="#f1c9a5"/>
        <path d="M20 400q0-130 130-130t130 130z" fill="#33415c"/></svg>`,
    );
  return folder;
}

/** Stands in for the server's socket, on a page that is opened anew for it. */
async function replaceSocket(page: Page): Promise<WebSocketRoute> {
  await leave(page);
  // Resolves at the page's first message, not at the opening, so that a passage is only sent to a
  // page that has already spoken and been answered.
  const connected = new Promise<WebSocketRoute>((resolve) => {
    void page.routeWebSocket(/fotoverification/, (socket) =>
      socket.onMessage(() => {
        // An empty message is answer enough for the page, and each of its messages gets one.
        socket.send("");
        resolve(socket);
      }),
    );
  });
  await page.goto(PATH);
  return connected;
}

/** The socket of a page that was just opened may still be on its way, and is no longer wanted. */
const leave = (page: Page) => page.goto("about:blank");

/** Those who pass now come after those of the list, each a second after the one before. */
const show = (socket: WebSocketRoute, place: number, change: Partial<Snapshot> = {}) =>
  socket.send(JSON.stringify(snapshot(place, { time: START + (place + 1) * 1000, ...change })));

/**
 * These are locators, which are looked up anew at each use, so they stay right after the page is
 * loaded again.
 */
const card = (page: Page) => page.locator(".j-passage");
const rows = (page: Page) => page.locator(".passage-list tbody tr");
const line = (page: Page) => page.locator(".lasting-line");

test("photo verification looks right", async () => {
  const files = drawFaces();
  const visit = { login: root, files, replies: { [EVENTS]: listed(10) } };
  const widths = [1920, 1440, 1024, 390];
  const badge = async (page: Page) => {
    const socket = await replaceSocket(page);
    // The tenth row shows that the list is complete before somebody new comes in.
    await rows(page).nth(9).waitFor();
    // Place 10 would be Carla Eck, so the longest name is put in to test the card.
    show(socket, 10, { fullName: names[1] });
    await page.getByText("Personnel number:").waitFor();
    // The photos must have arrived, or the picture would differ from run to run.
    await page.waitForLoadState("networkidle");
  };
  await pages.shoot("fotoverification", PATH, visit, badge, widths);
  // Without a port the page has nothing to connect to, so it shows the line about the lost
  // connection.
  const unconnected = { [CONNECTION]: { code: 200, data: { port: null } } };
  const isLost = (page: Page) => line(page).waitFor();
  await pages.shoot(
    "fotoverification-lost",
    PATH,
    { ...visit, replies: { ...visit.replies, ...unconnected } },
    isLost,
    widths,
  );
  await pages.shoot("fotoverification-empty", PATH, { login: root }, undefined, widths);
  await pages.shoot("fotoverification-filter", PATH, { login: root }, (page) =>
    page.getByRole("button", { name: "Filter" }).click(),
  );
  rmSync(files, { recursive: true });
}, 240_000);

test("on a wall nothing has to be scrolled, however much there is to read", async () => {
  // Thirty times eleven characters make 330, enough to cut any of the lengths below from.
  const long = (length: number) => "Long words ".repeat(30).slice(0, length);
  const texts = { fullName: long(300), comment: long(300), description: long(300), workZone: long(60) };
  const many = Array.from({ length: 10 }, (_, place) => snapshot(place, texts));
  const page = await pages.open(PATH, {
    login: root,
    width: 1920,
    replies: { [EVENTS]: { code: 200, data: many } },
  });
  // All ten in the list and the one on the card carry the longest texts at the same time.
  show(await replaceSocket(page), 10, texts);
  await card(page).getByText("Comment:").waitFor();
  // Zero or less means that the content is no higher than the window.
  expect(await page.evaluate("document.documentElement.scrollHeight - innerHeight")).toBeLessThanOrEqual(0);
  // The fit mustn't be bought with small print: the name keeps at least 40 pixels.
  const size = await page.evaluate(
    'parseFloat(getComputedStyle(document.querySelector(".passage-name")).fontSize)',
  );
  expect(size).toBeGreaterThanOrEqual(40);
});

test("whoever is refused can't be taken for one who passes", async () => {
  const page = await pages.open(PATH, { login: root, replies: { [EVENTS]: listed(0) } });
  const socket = await replaceSocket(page);
  // The empty list has to be in before somebody passes, so that it can't change the card
  // afterwards.
  await page.getByText("There is no data").waitFor();
  // Type 3 is marked as refused and type 8 is not, and the mark must vanish with the next person.
  show(socket, 0, { directionType: 3 });
  await card(page).getByText("Refused", { exact: true }).waitFor();
  show(socket, 1, { directionType: 8 });
  await card(page).getByText("Refused", { exact: true }).waitFor({ state: "detached" });
});

test("a face stays with its name, however late it comes", async () => {
  const page = await pages.open(PATH, { login: root, replies: { [EVENTS]: listed(0) } });
  // The function given to the promise runs at once, so `bring` is the real one by the time
  // anything can call it.
  let bring = () => {};
  const late = new Promise<void>((resolve) => {
    bring = resolve;
  });
  // Holds a single entry, so the first photo to get this far is cut off and the next request is
  // answered. Anna's photo thus comes late, fails once and is asked for again.
  const lost = ["anna.svg"];
  await page.route("**/employees-avatar/*", async (route) => {
    if (route.request().url().endsWith("anna.svg")) await late;
    if (lost.pop()) return route.abort();
    await route.fulfill({ contentType: "image/svg+xml", body: FACE });
  });
  const socket = await replaceSocket(page);
  await page.getByText("There is no data").waitFor();
  show(socket, 0, { fullName: "Anna", imgDist: "./uploads/employees-avatar/anna.svg" });
  // Bert takes the card while Anna's photo is still held back, so she is already in the list when
  // it comes.
  show(socket, 1, { fullName: "Bert", imgDist: null });
  await rows(page).getByText("Anna").waitFor();
  bring();
  await soon(() => rows(page).locator("img").getAttribute("src")).toContain("anna.svg");
  // Bert has no photo, and Anna's must not land on his card.
  expect(await card(page).locator("img").getAttribute("src")).toContain("default-user");
});

test("a photo that can't be read is asked for only as long as its passage is shown", async () => {
  const page = await pages.open(PATH, { login: root, replies: { [EVENTS]: listed(0) } });
  let asked = 0;
  await page.route("**/broken.svg", async (route) => {
    asked++;
    await route.fulfill({ status: 500 });
  });
  const socket = await replaceSocket(page);
  await page.getByText("There is no data").waitFor();
  // From here on the waits between two tries are moved by hand.
  await page.clock.install();
  show(socket, 0, { imgDist: "./uploads/employees-avatar/broken.svg" });
  await soon(() => asked).toBe(1);
  // Four seconds are enough for the second try.
  await page.clock.runFor(4000);
  await soon(() => asked).toBe(2);
  // Twelve others push the first passage out. The last of them, place 12, is on the card, so the
  // top row is place 11 with the personnel number 111.
  for (let place = 1; place < 13; place++) show(socket, place, { imgDist: null });
  await soon(() => rows(page).first().innerText()).toContain("111");
  // Two more spells of four seconds would bring another request if a try were still planned.
  await page.clock.runFor(4000);
  await page.clock.runFor(4000);
  expect(asked).toBe(2);
});

test("whoever passes while the list is on its way is in it once", async () => {
  const page = await pages.open(PATH, { login: root, replies: { [EVENTS]: listed(2) } });
  // Holds the list back until `bringList` is called, so that the socket can be quicker.
  const bringList = await holdBack(page, /verification.event/);
  const socket = await replaceSocket(page);
  // They pass one, two and three seconds after START. The last stays on the card, so only Emil and
  // Dora are in the list yet.
  for (const [place, fullName] of ["Dora", "Emil", "Anna Berg"].entries()) show(socket, place, { fullName });
  await rows(page).getByText("Emil").waitFor();
  await bringList();
  await rows(page)
    .getByText(names[1] ?? "")
    .waitFor();
  // Some names end in a mark that plays no part here, so it is cut off.
  const listedNames = async () =>
    (await rows(page).locator("td:nth-child(2) div").allInnerTexts()).map((name) => name.replace(" ?", ""));
  // The listed Anna Berg passed at START, three seconds before the one on the card, so she is a
  // passage of her own.
  expect(await listedNames()).toEqual(["Emil", "Dora", names[0], names[1]]);
  // The list was quicker than the socket.
  show(socket, 0, { time: START });
  // The passage at START was in the list already, so it moves to the card and isn't there twice.
  // The Anna Berg who was on the card goes to the top of the list.
  await soon(listedNames).toEqual(["Anna Berg", "Emil", "Dora", names[1]]);
  // Somebody else has a copy of the card.
  show(socket, 0, { time: START, workZone: "Yard" });
  // The same second at another door is another passage, so the earlier one returns to the list at
  // its place by time.
  await soon(listedNames).toEqual(["Anna Berg", "Emil", "Dora", "Anna Berg", names[1]]);
});

test("whoever passed minutes ago comes into the list at their place, and leaves the card as it is", async () => {
  const page = await pages.open(PATH, { login: root, replies: { [EVENTS]: listed(2) } });
  const bringList = await holdBack(page, /verification.event/);
  const socket = await replaceSocket(page);
  const minutesAgo = (minutes: number, fullName: string) =>
    show(socket, 5, { fullName, time: START - minutes * 60_000 });
  // As long as there is no list, even somebody from nine minutes ago counts as the latest.
  minutesAgo(9, "Carl");
  await card(page).getByText("Carl").waitFor();
  // By now others have passed, at doors whose line has held.
  await bringList();
  // The list brings people who passed after Carl, so he leaves the card and it is empty until
  // somebody passes now.
  await card(page).getByText("Full name").waitFor();
  minutesAgo(8, "Dora");
  await rows(page).getByText("Dora").waitFor();
  // A clock that is slow, in another time zone.
  const hour = 3_600_000;
  // Emil's door says 09:30, but his instant is only five seconds before the newest in the list. He
  // gets the card, so the instant decides and not the door's clock.
  show(socket, 0, { fullName: "Emil", time: START - hour, instant: START - 5000 - OFFSET });
  await card(page).getByText("Emil").waitFor();
  minutesAgo(7, "Fred");
  const inList = () => rows(page).locator("td:nth-child(2) div").allInnerTexts();
  // Fred, Dora and Carl stand by age at 7, 8 and 9 minutes. Emil is missing, for he is still on
  // the card.
  await soon(inList).toEqual(["Anna Berg ?", names[1], "Fred", "Dora", "Carl"]);
  await card(page).getByText("Emil").waitFor();
});

test("a socket in doubt serves until there is another, and the page says how long it has been waiting", async () => {
  const page = await pages.open(PATH, { login: root, replies: { [EVENTS]: listed(0) } });
  const sockets = await watchSockets(page);
  await page.goto(PATH);
  // Until the socket exists the value is undefined, and the poll simply tries again.
  await soon(() => sockets[0]?.sent).toHaveLength(1);
  // With the answer about the connection held back, the page can't open a second socket yet.
  const connect = await holdBack(page, /verification.connection/);
  // The event makes the page doubt its socket, though nothing has happened to it.
  await page.evaluate('document.dispatchEvent(new Event("connection-back"))');
  await line(page).getByText("No connection to the server since").waitFor();
  const [first] = sockets;
  // The old socket still delivers while the new one is being sought.
  if (first) show(first.route, 1, { fullName: "Dora" });
  await card(page).getByText("Dora").waitFor();
  await connect();
  await soon(() => sockets[1]?.sent).toHaveLength(1);
  await line(page).waitFor({ state: "detached" });
});

/** Sockets that the test closes, and what each of them was sent. They answer like the server while `isCut` doesn't say otherwise. */
async function watchSockets(page: Page, isCut = () => false) {
  await leave(page);
  // The array is returned at once and grows with each connection, so index 1 is the socket that
  // replaced the first.
  const sockets: { route: WebSocketRoute; sent: { cmd: string; data: unknown }[] }[] = [];
  await page.routeWebSocket(/fotoverification/, (route) => {
    const sent: (typeof sockets)[number]["sent"] = [];
    route.onMessage((text) => {
      sent.push(JSON.parse(String(text)));
      // A cut socket still records what it was sent, but no longer answers.
      if (!isCut()) route.send("");
    });
    sockets.push({ route, sent });
  });
  return sockets;
}

/** Lets time pass on the page by the second: requests would time out if the clock ran ahead of their answers. */
async function holdClock(page: Page) {
  await page.clock.install();
  // Requests are counted from here on, so the clock has to be held before the page is loaded.
  const underWay = new Set<Request>();
  page.on("request", (request) => underWay.add(request));
  page.on("requestfinished", (request) => underWay.delete(request));
  page.on("requestfailed", (request) => underWay.delete(request));
  return async (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      // A second only passes when no request is open, so an answer can't be overtaken by its own
      // timeout.
      await soon(() => underWay.size).toBe(0);
      await page.clock.runFor(1000);
    }
  };
}

test("a lost socket is opened again, whatever happens, and nobody is missed", async () => {
  // Both variables are read at each request. There is no port at first, so the page opened here
  // makes no socket before the sockets are watched.
  let port: number | null = null;
  let past = 2;
  const page = await pages.open(PATH, {
    login: root,
    replies: {
      [EVENTS]: () => listed(past),
      [CONNECTION]: () => ({ code: 200, data: { port, reconnectTimeMs: "2" } }),
    },
  });
  const sockets = await watchSockets(page);
  port = 1;
  const pass = await holdClock(page);
  await page.goto(PATH);
  await soon(() => sockets[0]?.sent).toHaveLength(1);
  const [first] = sockets;
  if (!first) throw new Error("There is no socket");
  expect(await line(page).count()).toBe(0);
  // Puts somebody on the card, so that it can be seen to empty when the filter changes.
  show(first.route, 5);
  await card(page).getByText("Personnel number:").waitFor();

  await page.getByRole("button", { name: "Filter" }).click();
  await page.getByLabel("Entry").check();
  // Within ten seconds the page speaks again of its own accord, while the filter dialog is still
  // open.
  await pass(10);
  // What is being chosen isn't in force yet.
  await soon(() => first.sent.length).toBe(2);
  expect(first.sent[1]).toMatchObject({ cmd: "upd_filter", data: { direction: null } });
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Filter is on" }).waitFor();
  // Closing the dialog puts the choice in force and sends it to the server without waiting for the
  // next turn.
  expect(first.sent[2]).toMatchObject({ cmd: "upd_filter", data: { direction: "inside" } });
  await card(page).getByText("Full name").waitFor();

  // The port is taken away before the socket closes, so that the first attempts to reconnect must
  // fail.
  port = null;
  await first.route.close();
  await line(page).getByText("No connection to the server since").waitFor();
  expect(await page.locator(".toast-message").allInnerTexts()).toEqual(["The connection was closed"]);
  const attempts: number[] = [];
  page.on("request", (request) => {
    if (request.url().includes("/connection")) attempts.push(1);
  });
  await pass(10);
  // More than one attempt shows that the page goes on trying, and at most five in ten seconds show
  // that it pauses in between.
  expect(attempts.length).toBeGreaterThan(1);
  expect(attempts.length).toBeLessThanOrEqual(5);
  // The one toast has gone by now, and the failed attempts have added none.
  expect(await page.locator(".toast-message").count()).toBe(0);

  port = 2;
  // Two more have passed meanwhile. They were sent through no socket, so four rows prove that the
  // list is loaded again.
  past = 4;
  await pass(2);
  await soon(() => rows(page).count()).toBe(4);
  // The new socket starts with the filter in force, not with an empty one.
  expect(sockets[1]?.sent).toMatchObject([{ cmd: "start", data: { direction: "inside" } }]);
  expect(await line(page).count()).toBe(0);
});

test("a socket that only looks open is told of, and replaced", async () => {
  const page = await pages.open(PATH, { login: root, replies: { [EVENTS]: listed(0) } });
  let isCut = false;
  const sockets = await watchSockets(page, () => isCut);
  const pass = await holdClock(page);
  await page.goto(PATH);
  await soon(() => sockets[0]?.sent).toHaveLength(1);
  await pass(30);
  // The first message and three more in thirty seconds. All were answered, so the socket is kept.
  await soon(() => sockets[0]?.sent).toHaveLength(4);
  expect(sockets).toHaveLength(1);
  const bringBack = await holdBack(page, /verification.connection/);
  // The socket stays open from now on but no longer answers, which the page can only notice by the
  // silence.
  isCut = true;
  await pass(20);
  await line(page).getByText("No connection to the server since").waitFor();
  // The next socket is answered again, or it would be given up like the first.
  isCut = false;
  await bringBack();
  await soon(() => sockets[1]?.sent).toHaveLength(1);
  await line(page).waitFor({ state: "detached" });
});

test("each window keeps its own filter, and a new one begins with the last choice", async () => {
  const first = await pages.open(PATH, { login: root });
  // Windows of one context share their cookies, so a choice made in one could leak into another.
  const openWindow = async () => {
    const page = await first.context().newPage();
    const filters: object[] = [];
    page.on("request", (request) => {
      if (request.url().endsWith("verification/event")) filters.push(request.postDataJSON());
    });
    /** Does something, after which the window lists everybody of one direction, or of all. */
    return async (act: (page: Page) => Promise<unknown>, direction: string | null) => {
      // Older requests are forgotten first, so only one that follows the action can meet the
      // expectation.
      filters.length = 0;
      await act(page);
      await soon(() => filters.at(-1)).toMatchObject({ direction, employees: null });
    };
  };
  const load = (page: Page) => page.goto(PATH);
  // Without a choice this only opens and closes the filter, which must not pull in what another
  // window has chosen.
  const look = async (page: Page, choice?: string) => {
    await page.getByRole("button", { name: "Filter" }).click();
    if (choice) await page.getByLabel(choice).check();
    await page.keyboard.press("Escape");
  };
  const [hall, yard, another] = [await openWindow(), await openWindow(), await openWindow()];
  await hall(load, null);
  await yard(load, null);
  await yard((page) => look(page, "Entry"), "inside");
  await hall(look, null);
  await hall(load, null);
  // One more window has chosen somebody.
  await first.context().addCookies([{ name: "filterEmployees", value: "1", url: first.url() }]);
  // The cookie now names an employee, yet this window must still ask for everybody, since that
  // choice wasn't its own.
  await hall((page) => look(page, "Exit"), "outside");
  await yard(load, "inside");
  // This window was never loaded before, so it starts from the cookies, where the Exit of the
  // first window is the latest choice.
  await another(load, "outside");
});

test("a choice that is too long for a cookie is taken back", async () => {
  // One id of 3000 digits fits into a cookie, but two exceed the 4096 bytes or so that browsers
  // allow.
  const ids = ["1", "2"].map((digit) => digit.repeat(3000));
  const people = ids.map((id, place) => ({ id, fullName: `Person ${place}`, imgDist: null }));
  const zones = [
    { id: 1, name: "Plant", parentId: 0, color: "rgb(1, 2, 3)" },
    { id: 2, name: "Hall", parentId: 1, color: "rgb(4, 5, 6)" },
  ];
  const page = await pages.open(PATH, {
    login: root,
    replies: {
      "GET /employees/all/short": { code: 200, data: people },
      "GET /objectList": { code: 200, data: zones },
    },
  });
  const cookie = async (name: string) =>
    (await page.context().cookies()).find((cookie) => cookie.name === name)?.value;
  const choose = async (field: string, text: string) => {
    await page.locator(`#filter-${field}-ts-control`).focus();
    await page.keyboard.type(text);
    await page.keyboard.press("Enter");
  };
  await page.getByRole("button", { name: "Filter" }).click();
  await choose("employees", "Person 0");
  await choose("employees", "Person 1");
  await page.getByText(en.message.error.ERROR_VLIDATION).waitFor();
  const chosen = page.getByRole("dialog").locator(".item");
  // Only the second choice is taken back, and both the field and the cookie keep the first.
  expect(await chosen.allInnerTexts()).toEqual([expect.stringContaining("Person 0")]);
  expect(await cookie("filterEmployees")).toBe(ids[0]);

  await choose("entitys", "Hall");
  await choose("entitys", "Plant");
  // Plant contains Hall, so choosing it replaces the zone inside it, and only id 1 is left.
  expect(await cookie("filterEntitys")).toBe("1");
  await page.getByRole("button", { name: "Reset the filter" }).click();
  expect(await chosen.count()).toBe(0);
  // A reset doesn't delete the cookies but writes the word null into them.
  expect([await cookie("filterEntitys"), await cookie("filterEmployees")]).toEqual(["null", "null"]);
});

test("whoever badges is on the screen within 3 s, also after the line was cut", async () => {
  // Everybody who has passed is counted.
  const pages = await Pages.start();
  // This server is the test's own, so it is stopped here, even if the test fails.
  onTestFinished(() => pages.stop());
  const browser = await openYard(pages, CARD);
  await browser.send("POST", "/user", { login: "guard", password: "secret", role: "security" });
  const page = await pages.open("/profile.html", { login: { login: "guard", password: "secret" } });
  // The wait is set up before the page is loaded, or the socket could open unnoticed.
  const connecting = page.waitForEvent("websocket");
  await page.goto(PATH);
  // Only after the page's first frame does the badge have to come through the socket and not with
  // the list.
  await (await connecting).waitForEvent("framesent");
  const badge = () => expect(pages.site.controller(2).badge(CARD, "in")).toBe("admitted");
  badge();
  const start = Date.now();
  await card(page).getByText("Anna Berg").waitFor();
  expect(Date.now() - start).toBeLessThan(3000);
  await card(page).getByText("Yard").waitFor();
  await soon(() => card(page).locator("img").getAttribute("src")).toContain("employees-avatar");
  badge();
  // The second passage takes the card, so one of the two is in the list.
  await soon(() => rows(page).getByText("Anna Berg").count()).toBe(1);

  await page.context().setOffline(true);
  await line(page).getByText("No connection to the server since").waitFor();
  badge();
  const passed = async () => (await browser.send("POST", "/fotoverification/event", {})).body;
  // The server must have all three before the line comes back, or the third could arrive as a new
  // passage.
  await soon(passed).toMatchObject({ data: { length: 3 } });
  await page.context().setOffline(false);
  await line(page).waitFor({ state: "detached" });
  // Nobody passes at the moment of the return, so the card is empty and the missed passage goes
  // into the list with the others.
  await card(page).getByText("Full name").waitFor();
  await soon(() => rows(page).getByText("Anna Berg").count()).toBe(3);
  // A passage on the card proves that the new socket works, and not just the list loaded with it.
  badge();
  await card(page).getByText("Anna Berg").waitFor();
  expect(await page.locator(".toast-message").count()).toBe(0);
  expect(pages.faults).toEqual([]);
}, 120_000);
