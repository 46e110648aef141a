/*
 * Puts the same tests to two lines over real loopback sockets: one dials a server, the other takes
 * over a connection that the server accepted. A test writes on `line`, plays the converter through
 * `peer`, and awaits the result that `write` promised. Each test gets a fresh server, line and
 * peer. `closedState` both chooses how they are joined and is the state expected after closing.
 */
import { once } from "node:events";
import type { AddressInfo } from "node:net";
import { connect, createServer, type Server, type Socket } from "node:net";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { until } from "../../../test/support/until.ts";
import { TcpClient } from "../tcpClient.ts";
import { TcpServerClient } from "../tcpServerClient.ts";
import type { VantelClient } from "./vantelClient.ts";

const request = Buffer.from([0x69, 0x0d]);

describe.each([
  { kind: "to a converter's port", closedState: "DISCONNECTED" },
  { kind: "from a converter that dialled in", closedState: "WAITING_FOR_CONNECT" },
])("a line $kind", ({ closedState }) => {
  let server: Server;
  let line: VantelClient;
  /** The converter's end of the connection. */
  let peer: Socket;

  beforeEach(async () => {
    server = createServer().listen(0, "127.0.0.1");
    await once(server, "listening");
    const { port } = server.address() as AddressInfo;
    // Listens before anybody dials: `once` misses an event that came before it was called.
    const accepted = once(server, "connection");
    if (closedState === "DISCONNECTED") {
      line = new TcpClient({ type: "TCP", address: "127.0.0.1", port });
      await line.connect();
      [peer] = await accepted;
    } else {
      peer = connect(port, "127.0.0.1");
      line = new TcpServerClient({ type: "SERVER" }, (await accepted)[0]);
      await line.connect();
    }
    // A reset connection raises an error here too, and without a listener it would be thrown and
    // fail the run.
    peer.on("error", () => {});
  });

  afterEach(async () => {
    vi.useRealTimers();
    await line.close();
    peer.destroy();
    server.close();
  });

  /** Writes as a converter does, and waits until all of it has arrived. */
  async function send(text: string): Promise<void> {
    // Worked out before writing, as the buffer grows with each arrival. TCP may cut the text
    // anywhere, so only the whole sum shows that nothing is still on its way.
    const expected = `${line.reciveBuffer ?? ""}${text}`;
    peer.write(text);
    await until(() => String(line.reciveBuffer ?? "") === expected);
  }

  it("takes the first piece for the reply, and keeps the rest", async () => {
    const reply = line.write(request);
    await once(peer, "data");
    await send("one");
    expect(await reply).toMatchObject({
      status: "OK",
      message: "Get data from server",
      payload: Buffer.from("one"),
    });
    // No write is waiting now, so this piece is only added to the buffer. The next write empties
    // it before sending, which is why it is null at the end.
    await send("two");
    expect(String(line.reciveBuffer)).toBe("onetwo");
    expect(await line.write(request, false)).toEqual({
      status: "OK",
      message: "Write successfully",
      payload: null,
    });
    expect(line.reciveBuffer).toBeNull();
  });

  it("waits for the reply that the caller wants, however it is cut", async () => {
    // The function sees everything since the request, not just the newest piece. "late <re" has no
    // match, so the write goes on waiting; "late <reply> more" gives "<reply>".
    const reply = line.write(request, true, 5000, (received) => {
      const [reply] = /<.*>/.exec(String(received)) ?? [];
      return reply === undefined ? undefined : Buffer.from(reply);
    });
    await once(peer, "data");
    await send("late <re");
    await send("ply> more");
    expect(await reply).toMatchObject({ status: "OK", payload: Buffer.from("<reply>") });
  });

  it("doesn't let other data prolong the time for a reply", async () => {
    // Nothing ever counts as the reply, while a piece comes about every 10 ms. The timer was
    // started once, when the request was sent, and incoming data must leave it alone.
    const reply = line.write(request, true, 60, () => undefined);
    const chatter = setInterval(() => peer.write("."), 10);
    expect(await reply).toMatchObject({ status: "ERROR_TIMEOUT", message: "Write data timeout" });
    clearInterval(chatter);
  });

  it.each([0, Number.NaN, undefined])(
    "takes the default time for a reply when it is given %s",
    async (timeout) => {
      // Only these two are faked, so the sockets go on working. Had 0 or NaN been used as it
      // stands, the timer would run out during the advance and the status would be ERROR_TIMEOUT.
      vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
      const reply = line.write(request, true, timeout);
      await once(peer, "data");
      vi.advanceTimersByTime(2499);
      await send("in time");
      expect(await reply).toMatchObject({ status: "OK" });
    },
  );

  it("gives up a converter that has left five requests in a row unanswered", async () => {
    const timeout = { status: "ERROR_TIMEOUT", message: "Write data timeout", payload: null };
    // With the default limit of 3, a timeout counts as the last when `tmQty` is already above 3.
    // The first four raise it from 0 to 4 and leave the line connected; the fifth finds 4, sets it
    // to 0 and gives up.
    for (let count = 1; count <= 4; count++) {
      expect(await line.write(request, true, 5)).toEqual(timeout);
      expect(line).toMatchObject({ tmQty: count, connState: "CONNECTED" });
    }
    // Nobody has read the requests yet, and a socket emits "end" only after its data has been
    // consumed.
    peer.resume();
    const ended = once(peer, "end");
    expect(await line.write(request, true, 5)).toEqual(timeout);
    expect(line.tmQty).toBe(0);
    await ended;
    await until(() => line.connState === closedState);
  });

  it("counts from the start again after any data", async () => {
    await line.write(request, true, 5);
    await send("x");
    expect(line.tmQty).toBe(0);
  });

  it("ends a waiting write at once when its owner closes it", async () => {
    const closes: unknown[] = [];
    line.emitter.on("close", (value) => closes.push(value));
    // Set by hand, since `start` isn't called here; closing has to take it back.
    line.isStarted = true;
    const reply = line.write(request);
    expect(await line.close()).toEqual({ status: "OK", message: "Connection close." });
    expect(await reply).toMatchObject({
      status: "ERROR_WRITE_FAULT",
      message: "Connection set close by host.",
    });
    expect(line).toMatchObject({ connState: closedState, isStarted: false });
    expect(closes).toEqual([true]);
  });

  it("says so when the converter ends the connection", async () => {
    const reply = line.write(request);
    await once(peer, "data");
    // The write must get this reason and not "by host": it is ended before the line closes, and a
    // second result finds no waiting write.
    peer.end();
    expect(await reply).toMatchObject({
      status: "ERROR_WRITE_FAULT",
      message: "Connection set close by server.",
    });
    expect(line.connState).toBe(closedState);
  });

  it("says so when the connection breaks", async () => {
    const reply = line.write(request);
    await once(peer, "data");
    // Sends a reset instead of an orderly end, so the line gets an "error" event and passes the
    // error on as the payload.
    peer.resetAndDestroy();
    expect(await reply).toMatchObject({
      status: "ERROR",
      message: "Write data error",
      payload: expect.any(Error),
    });
    expect(line.connState).toBe(closedState);
  });

  it("closes when somebody fills its buffer", async () => {
    // One byte above the limit. The chunk that would cross it is dropped before it is stored, so
    // the buffer keeps at most 1 MiB.
    peer.write(Buffer.alloc(1024 * 1024 + 1));
    await until(() => line.connState === closedState);
    expect(line.reciveBuffer?.length ?? 0).toBeLessThanOrEqual(1024 * 1024);
  });

  it("refuses data once it is closed", async () => {
    await line.close();
    // The refusal comes as a result with an error in it; the promise isn't rejected.
    expect(await line.write(request)).toMatchObject({ status: "ERROR", payload: expect.any(Error) });
    expect(line.connState).toBe(closedState);
  });
});
