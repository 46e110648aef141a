/*
 * Sets up a site through the server's HTTP interface and hands back the browser that did it, still
 * logged in. Later requests need ids from earlier ones: the zone names the doors, and the person
 * names the card. Between the requests it polls, because the server finds the doors and passes
 * cards on to them in its own time.
 */
import { expect } from "vitest";
import type { Controller } from "../../simulator/index.ts";
import type { Pages } from "./pages.ts";
import type { Browser } from "./server.ts";

/** A green dot. */
const photo =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkaGj4DwAEBgIA5CC8BwAAAABJRU5ErkJggg==";

/**
 * In milliseconds from midnight, which makes the end 23:59.
 */
const wholeDay = { days: 127, from: 0, to: 86_340_000 };

interface Door {
  id: number;
  serial: string;
  status: string;
}

/**
 * Brings the simulated doors into the system as a site has them: all in the zone "Yard", which Anna Berg may enter. Each of
 * them has her card by then, so that it opens at the first try.
 */
export async function openYard({ server, site }: Pages, card: string): Promise<Browser> {
  const browser = await server.asRoot();
  // Fails the test unless the key of the reply ends in "_OK"; a reply without a key passes as
  // well. The path stands on both sides of the comparison so that a failure shows which request it
  // was.
  const ask = async <Data>(method: string, path: string, body?: object): Promise<Data> => {
    const reply = await browser.send(method, path, body);
    const { messageCode, data } = reply.body as { messageCode?: string; data: Data };
    expect([path, messageCode ?? "_OK"]).toEqual([path, expect.stringMatching(/_OK$/)]);
    return data;
  };
  const line = { type: "TCP", address: "127.0.0.1", port: site.port };
  const { id } = await ask<{ id: number }>("POST", "/converter", { info: {}, line });
  const found = () => ask<Door[]>("GET", "/controllers?draw=1&start=0&length=100");
  const count = site.controllers.length;
  const all = async (isReady: (door: Door) => boolean) => (await found()).filter(isReady).length;
  // A door counts once its serial is a positive number; an empty or unreadable one fails the
  // comparison. The doors are then read again, so that what is posted carries the serials.
  await expect.poll(() => all(({ serial }) => Number(serial) > 0), { timeout: 30_000 }).toBe(count);
  for (const door of await found())
    await ask("POST", `/converter/${id}/controller`, { ...door, name: `Door ${door.serial}` });
  await expect.poll(() => all(({ status }) => status === "ONLINE"), { timeout: 30_000 }).toBe(count);

  // Seven periods, numbered 1 to 7. The first alone is active, since !place is true for 0 and
  // false for 1 to 6.
  await ask("POST", "/object", {
    info: { name: "Yard", color: "rgb(94, 186, 0)", rate: "", parentId: "0", isPeriodInheritance: false },
    controllers: (await found()).map(({ id }) => ({ id })),
    timeZones: Array.from({ length: 7 }, (_, place) => ({ ...wholeDay, number: place + 1, active: !place })),
  });
  // The card is stored before the person, who refers to it by its id.
  const identifier = await ask<{ id: number }>("POST", "/identifier", { number: card, active: true });
  await ask("POST", "/worker", {
    fullName: "Anna Berg",
    shortName: "",
    isGuest: false,
    sex: "",
    personalRate: "",
    avatar: { type: "image/png", raw: `data:image/png;base64,${photo}` },
    personalSettings: { accessType: "allow", workZone: "yes", access: "ever" },
    identifiers: { exist: [{ id: identifier.id, state: "exist" }], new: [] },
  });
  // Looks into the memory of the simulated door instead of asking the server, since a card that
  // the server has stored may not have reached the door yet.
  const hasCard = (door: Controller) => door.cards().some(({ number }) => number === card);
  await expect.poll(() => site.controllers.every(hasCard), { timeout: 30_000 }).toBe(true);
  return browser;
}
