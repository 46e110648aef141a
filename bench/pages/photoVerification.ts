/*
 * Feeds passages to the page from a WebSocket server of its own and compares the memory in use
 * after 500 of them with that after 5,000. A page that kept something of every passage would grow
 * with their number, and the ratio would show it.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import type { CDPSession } from "playwright-core";
import { type WebSocket, WebSocketServer } from "ws";
import { type Pages, root } from "../../test/support/pages.ts";
import type { Figure } from "../figure.ts";

const PEOPLE = 200;
const FEW = 500;
const MANY = 5000;

/** The page hangs on a wall for weeks, and shows everybody who passes. */
export async function measurePhotoVerification(pages: Pages): Promise<Figure> {
  const server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  await once(server, "listening");
  // The wait begins before the page is opened, as a connection made earlier would go unnoticed.
  // The port is chosen by the system and is known only once the server listens.
  const connecting = once(server, "connection");
  const data = { port: (server.address() as AddressInfo).port, reconnectTimeMs: 2 };
  const page = await pages.open("/fotoverification.html", {
    login: root,
    replies: { "GET /fotoverification/connection": { code: 200, data } },
  });
  const [socket] = (await connecting) as [WebSocket];
  const browser = await page.context().newCDPSession(page);
  const memoryAfter = async (from: number, to: number) => {
    // The end is exclusive: 0 to 499 come first, then 500 to 4,999 on the same page. Messages keep
    // their order, so the last name on the page means that the others have arrived.
    for (let event = from; event < to; event++) socket.send(JSON.stringify(snapshot(event)));
    await page.getByText(`Person ${to - 1} `).waitFor();
    return memoryOf(browser);
  };
  const few = await memoryAfter(0, FEW);
  const many = await memoryAfter(FEW, MANY);
  await page.context().close();
  server.close();
  return {
    name: "the memory after 5,000 passages",
    value: many / few,
    limit: 1.2,
    unit: "times that after 500",
  };
}

async function memoryOf(browser: CDPSession): Promise<number> {
  // Without this, garbage not yet collected would count as memory that the page holds.
  await browser.send("HeapProfiler.collectGarbage");
  const { usedSize } = await browser.send("Runtime.getHeapUsage");
  return usedSize;
}

/**
 * Names and times differ for each event, but pictures repeat after 200: events 0 and 200 share one
 * address.
 */
const snapshot = (event: number) => ({
  fullName: `Person ${event} of many`,
  position: "Mechanic",
  department: "Workshop",
  workZone: "Yard",
  imgDist: `/img/mark.svg?${event % PEOPLE}`,
  identifier: "000000C2448A",
  direction: event % 2,
  time: 1_790_000_000_000 + event,
  directionType: 8,
});
