/*
 * Lets the browser start, stop, watch and download a protocol trace. The routes keep nothing
 * themselves: the state lives in utils/protocolTrace.ts, and each answer to start, stop or status
 * carries it as data.
 */
import * as trace from "../utils/protocolTrace.ts";
import { download } from "./frame/download.ts";
import { labelled, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const PROTOCOL_TRACE = "PROTOCOL_TRACE";

export type { TraceStatus } from "../utils/protocolTrace.ts";

export const router = createRouter();

/** Asked for every few seconds while a trace runs. */
router.get(
  "/protocol-trace",
  route(PROTOCOL_TRACE, "STATUS", "exceptions", () => ({
    key: "PROTOCOL_TRACE_STATUS_OK",
    data: trace.status(),
  })),
);

router.post(
  "/protocol-trace/start",
  route(PROTOCOL_TRACE, "START", "always", ({ body, user }) => {
    // The minutes go on as they were sent; a value such as "abc" is dealt with in start.
    const data = trace.start(body.minutes, user?.login);
    const until = new Date(data.until ?? 0).toLocaleString();
    return {
      key: "PROTOCOL_TRACE_START_OK",
      details: labelled({ FILE: data.fileName, UNTIL: until }),
      data,
    };
  }),
);

router.post(
  "/protocol-trace/stop",
  route(PROTOCOL_TRACE, "STOP", "always", () => {
    const data = trace.stop();
    return { key: "PROTOCOL_TRACE_STOP_OK", details: labelled({ FILE: data.fileName ?? "" }), data };
  }),
);

router.get(
  "/protocol-trace-file/:fileName",
  route(PROTOCOL_TRACE, "DOWNLOAD", "failures", ({ params }) => {
    const fileName = String(params.fileName);
    // The name from the path reaches download only through resolveFile. Without a path from there,
    // the answer names the file asked for and nothing is sent.
    const path = trace.resolveFile(fileName);
    if (!path) return { key: "PROTOCOL_TRACE_FILE_NOT_FOUND", details: labelled({ "FILE NAME": fileName }) };
    return { key: "PROTOCOL_TRACE_STATUS_OK", reply: download(path) };
  }),
);
