/*
 * Serves the system journal as a table and empties it on request. Reading turns the query into a
 * page request, passes it to the model and lets pageAnswer shape the reply. Deleting reports its
 * outcome under keys of its own.
 */
import { models } from "../models/index.ts";
import type { SysLogEventRow } from "../models/systemLog.ts";
import { isOk } from "../utils/response.ts";
import type { Json } from "./frame/json.ts";
import { pageAnswer } from "./frame/list.ts";
import { sameColumns, tableRequest } from "./frame/read.ts";
import { because, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const columns = sameColumns("time", "module", "facility", "user", "ip", "message");

export const router = createRouter();

export type JournalEntry = Json<SysLogEventRow>;

router.get(
  "/syslog",
  route("SYSTEM_LOG", "SYSTEM_LOG_GET", "failures", ({ query }) => {
    const page = tableRequest(query, columns);
    return pageAnswer(page, {
      read: ({ order = [], ...rest }) => {
        // Keeps the sort entries whose direction is asc or desc in any letter case. A missing
        // direction becomes an empty string and is dropped too, so ["time", "DESC"] stays and
        // ["time"] goes.
        const known = order.filter(([, direction = ""]) => /^(asc|desc)$/i.test(direction));
        return models.SysLogEvent.pull({ ...rest, order: known });
      },
      found: "SYSTEM_LOG_GET_OK",
      // An ERROR has its own key with the reason as details; any other failure shows the model's
      // message as the whole text.
      failed: (pulled, data) =>
        pulled.status === "ERROR"
          ? { key: "SYSTEM_LOG_GET_ERROR", details: because(pulled), data }
          : { key: "DEFAULT_MESSAGE", text: pulled.message, data },
      range: query,
    });
  }),
);

router.delete(
  "/syslog",
  route("SYSTEM_LOG", "SYSTEM_LOG_DELETE", "always", async () => {
    const deleted = await models.SysLogEvent.delete();
    if (isOk(deleted)) return { key: "SYSTEM_LOG_DELETE_OK", data: deleted.data };
    const key = deleted.status === "ERROR" ? "SYSTEM_LOG_DELETE_ERROR" : "DEFAULT_MESSAGE";
    return { key, details: because(deleted) };
  }),
);
