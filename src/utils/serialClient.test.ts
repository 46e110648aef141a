/*
 * Drives the serial client over a terminal that a child process holds, so that opening, writing
 * and closing are real. What the tests write to the child's input reaches the client, and output
 * of the child after its first line shows that a request has arrived. Faked clocks replace the
 * long waits. The first group starts each test with an open line; the second has no device and
 * covers refusals and the logging of repeated failures.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { openTerminal } from "../../simulator/lines/terminal.ts";
import { until } from "../../test/support/until.ts";
import { CMD_TYPE, VantelOutgoingPacket } from "../core/vantelProtocol.ts";
import { SerialClient } from "./serialClient.ts";

const request = new VantelOutgoingPacket(CMD_TYPE.GET_FULL_INFO).getGenericFormat();
const line = (address?: string) => new SerialClient({ type: "SERIAL", address, speed: 230_400 });

/**
 * Accepts what has come in only once it ends with a carriage return; until then the exchange goes
 * on.
 */
const find = (received: Uint8Array) => (received.at(-1) === 0x0d ? received : undefined);

afterEach(() => {
  vi.restoreAllMocks();
  vi.useRealTimers();
});

describe("with an adapter", () => {
  let adapter: ReturnType<typeof openTerminal>;
  let client: SerialClient;

  beforeEach(async () => {
    adapter = openTerminal();
    // The first output is the path of the terminal, which the client then opens as its port.
    const [path] = await once(adapter.stdout, "data");
    client = line(String(path).trim());
    expect(await client.connect()).toMatchObject({ status: "OK", message: "Connection esteblished" });
  });

  afterEach(async () => {
    await client.close();
    // One test leaves the process stopped, and a stopped process still dies of SIGKILL, while a
    // milder signal would wait until it goes on.
    adapter.kill("SIGKILL");
  });

  // Returns only when the client has the text in its buffer. Otherwise a test could move the clock
  // before the piece has restarted the timer.
  async function send(text: string): Promise<void> {
    const expected = `${client.reciveBuffer ?? ""}${text}`;
    adapter.stdin.write(text);
    await until(() => String(client.reciveBuffer ?? "") === expected);
  }

  it("ends a reply with silence", async () => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const reply = client.write(request);
    await once(adapter.stdout, "data");
    await send("one ");
    vi.advanceTimersByTime(249);
    await send("two");
    vi.advanceTimersByTime(249);
    await send(" three");
    // Each piece restarts the wait of 250 ms, so the two gaps of 249 ms end nothing. Only this
    // full silence completes the reply.
    vi.advanceTimersByTime(250);
    expect(await reply).toEqual({
      status: "OK",
      message: "Get data from server",
      payload: Buffer.from("one two three"),
    });
    // What comes in after the end of a reply is still added to the buffer.
    await send(" four");
    expect(String(client.reciveBuffer)).toBe("one two three four");
  });

  it("doesn't wait for ever while noise comes in", async () => {
    // The limit on prolonging is read from `performance`, so that clock has to move along with the
    // timers.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
    const reply = client.write(request);
    await once(adapter.stdout, "data");
    // Pieces prolong the wait only during the first 10,000 ms. The last to do so comes at 9,950
    // ms, so the reply ends at 10,200 ms, although the noise goes on.
    for (let elapsed = 0; elapsed <= 10_250; elapsed += 50) {
      await send(".");
      vi.advanceTimersByTime(50);
    }
    expect(await reply).toMatchObject({ status: "OK", payload: expect.any(Buffer) });
  });

  it("ends at once with the reply that the caller wants, and without one after the silence", async () => {
    const reply = client.write(request, true, 60_000, find);
    await send("late");
    adapter.stdin.write(" reply\r");
    expect(await reply).toMatchObject({ status: "OK", payload: Buffer.from("late reply\r") });
    // With a finder, an incomplete text isn't handed out: "late" has come in, and the payload is
    // null all the same.
    const none = client.write(request, true, 20, find);
    await send("late");
    expect(await none).toMatchObject({ status: "OK", payload: null });
    // Without a finder the payload is whatever the buffer holds. It is null here, so the earlier
    // "late" doesn't leak into this exchange.
    expect(await client.write(request, true, 20)).toMatchObject({ status: "OK", payload: null });
  });

  it("hears a reply also while nothing else happens in this process", async () => {
    const reply = client.write(request, true, 120_000, find);
    // Another process writes the reply, so no timer or stream of this one stirs before it arrives.
    // The test's limit of 20 s is far below the 120 s of the write, so a reply that goes unheard
    // fails the test.
    const late = "sleep 0.3; printf 'reply\\r'; exec sleep 60";
    const speaker = spawn("sh", ["-c", late], { stdio: ["ignore", adapter.stdin, "ignore"] });
    onTestFinished(() => void speaker.kill());
    expect(await reply).toMatchObject({ status: "OK", payload: Buffer.from("reply\r") });
  }, 20_000);

  it("ends a waiting write at once when its owner closes it", async () => {
    const reply = client.write(request, true, 60_000);
    // The wait of 60 s can't run out here; closing the port is what ends the exchange. An owner's
    // close doesn't count as a failed transport.
    const closed = client.close();
    expect(await reply).toMatchObject({
      status: "ERROR_WRITE_FAULT",
      message: "Connection set close by host.",
    });
    expect(await closed).toEqual({ status: "OK", message: "Connection close." });
    expect(client).toMatchObject({ connState: "DISCONNECTED", transportFailed: false });
  });

  it("notices a pulled adapter, at the latest when it writes", async () => {
    vi.spyOn(console, "log").mockImplementation(() => {});
    adapter.kill("SIGKILL");
    await once(adapter, "exit");
    // The first write may still go through before the loss shows, so only the last one has to
    // fail.
    const results = [await client.write(request, true, 50), await client.write(request, true, 50)];
    expect(results.at(-1)?.status).toMatch(/^ERROR/);
    await until(() => client.connState === "DISCONNECTED");
  });

  it("releases a port that takes no data", async () => {
    const log = vi.spyOn(console, "log").mockImplementation(() => {});
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    // A stopped process keeps the terminal open but reads nothing. The 100,000 bytes get stuck,
    // and the write's own limit of 5000 ms has to end it.
    adapter.kill("SIGSTOP");
    const result = client.write(Buffer.alloc(100_000), false);
    vi.advanceTimersByTime(5000);
    expect(await result).toMatchObject({ status: "ERROR", message: "Write data error" });
    vi.useRealTimers();
    await until(() => client.connState === "DISCONNECTED");
    expect(client.transportFailed).toBe(true);
    // The failure closes the port as well, and that must not be told a second time.
    expect(log).toHaveBeenCalledOnce();
  });

  it("can be opened again after it was closed, and not while it is open", async () => {
    expect(await client.connect()).toMatchObject({ status: "ERROR_ALREADY_ASSIGNED" });
    await client.close();
    expect(await client.connect()).toMatchObject({ status: "OK", message: "Connection esteblished" });
  });

  it("closes the port as soon as it opens when nobody wants it any more", async () => {
    await client.close();
    const opened = client.connect();
    expect(await client.connect()).toMatchObject({ status: "ERROR_BUSY" });
    // This raises the count of closes while the port is opening. The opening compares the count
    // when it is done, and releases the port instead of reporting a connection.
    await client.close();
    expect(await opened).toMatchObject({ status: "ERROR", message: "Connection closed while opening" });
    expect(client.connState).toBe("DISCONNECTED");
    expect(await client.connect()).toMatchObject({ status: "OK" });
  });

  it("stays closed when that is asked for while an opening waits for an earlier close", async () => {
    // Not awaited, so that `connect` finds the close under way and waits for it. The second close
    // changes the count meanwhile, and `connect` gives up before it makes a new port.
    void client.close();
    const opened = client.connect();
    await client.close();
    expect(await opened).toMatchObject({ status: "ERROR", message: "Connection closed while opening" });
    expect(client.connState).toBe("DISCONNECTED");
  });
});

describe("without an adapter", () => {
  it("tells once in 30 s that the port is missing", async () => {
    const log = vi.spyOn(console, "log").mockImplementation(() => {});
    // Only the clock that measures the log interval is faked; the attempts to open run in real
    // time.
    vi.useFakeTimers({ toFake: ["performance"] });
    const client = line("/dev/ttyNone");
    const failed = { status: "ERROR", message: expect.stringContaining("/dev/ttyNone") };
    expect(await client.connect()).toMatchObject(failed);
    expect(client).toMatchObject({
      connState: "DISCONNECTED",
      transportFailed: true,
      error: expect.any(Error),
    });
    // The interval counts from the last failure that was told, and silent ones don't extend it. At
    // 29,999 ms the same text is held back, at 30,000 ms it is told again.
    vi.advanceTimersByTime(29_999);
    expect(await client.connect()).toMatchObject(failed);
    expect(log).toHaveBeenCalledTimes(1);
    expect(log.mock.lastCall?.join()).toContain("[CONVERTER_TRANSPORT_ERROR] MESSAGE:");
    vi.advanceTimersByTime(1);
    await client.connect();
    expect(log).toHaveBeenCalledTimes(2);
  });

  it("refuses what it can't do", async () => {
    vi.spyOn(console, "log").mockImplementation(() => {});
    // Without an address no port is ever made, so closing has nothing to do and succeeds, while a
    // write is refused.
    const client = line();
    expect(await client.connect()).toMatchObject({ status: "ERROR_INVALID_PARAMETER" });
    expect(await client.close()).toEqual({ status: "OK", message: "Connection already close." });
    expect(await client.write(request)).toEqual({
      status: "ERROR_INVALID_ACCESS",
      message: "Write error: port is not open",
      payload: null,
    });
  });
});
