/*
 * Drives the protocol trace through its routes while a real client talks to a test bus: start, one
 * exchange, stop, status, download. The tests share one server, opened before the first and closed
 * after the last.
 */
import { beforeAll, expect, test } from "vitest";
import { serveApi } from "../../test/support/api.ts";
import { openBus } from "../../test/support/bus.ts";
import { build } from "../core/vantelClient.ts";
import { CMD_TYPE, VantelOutgoingPacket } from "../core/vantelProtocol.ts";
import type { TraceStatus } from "../utils/protocolTrace.ts";

let api: Awaited<ReturnType<typeof serveApi>>;

beforeAll(async () => {
  api = await serveApi();
  return () => api.close();
});

test("a trace is switched on and off, and downloaded with the frames that went over the lines", async () => {
  const { site, close } = await openBus();
  const started = await api.send<TraceStatus>("POST", "/protocol-trace/start", { minutes: "abc" });
  const { fileName, startedAt, until } = started.data;
  expect(started).toMatchObject({ status: 200, messageCode: "PROTOCOL_TRACE_START_OK" });
  // "abc" is no number of minutes, so the trace gets 30.
  expect(Number(until) - Number(startedAt)).toBe(30 * 60_000);

  const line = build({ type: "TCP", address: "127.0.0.1", port: site.port });
  await line?.connect();
  // The exchange has to happen between start and stop, or the file would hold no frames.
  await line?.write(new VantelOutgoingPacket(CMD_TYPE.GET_SMALL_INFO).getGenericFormat());
  await line?.close();
  await close();
  expect(await api.send("POST", "/protocol-trace/stop")).toMatchObject({ data: { stopReason: "user" } });
  expect((await api.send("GET", "/protocol-trace")).data).toMatchObject({
    enabled: false,
    user: "root",
    files: [{ name: fileName, active: false }],
  });

  const { headers, body } = await api.root.get(`/protocol-trace-file/${fileName}`);
  expect(headers.get("content-disposition")).toBe(`attachment; filename=${fileName}`);
  // A dot doesn't match a line break, so the answer must stand on the line right after the
  // request.
  expect(String(body)).toMatch(/-> C8 0D .*\n.* <- 4B 34 38 30/);
});

// %2F keeps the slashes inside one path segment, so the request still reaches this route, which
// then sees the decoded "../config.json".
test.each(["..%2Fconfig.json", "..%2F..%2Flogs%2FProtocolTrace%2Ftrace_x.log", "trace_none.log"])(
  "%s is no trace",
  async (name) => {
    const refused = await api.send("GET", `/protocol-trace-file/${name}`);
    expect(refused).toMatchObject({ status: 404, messageCode: "PROTOCOL_TRACE_FILE_NOT_FOUND" });
    expect(refused.message).toContain(` FILE NAME: [${decodeURIComponent(name)}]`);
  },
);
