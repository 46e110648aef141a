import { models } from "../models/index.ts";
import { isOk } from "../utils/response.ts";
import { tableRequest } from "./frame/read.ts";
import { because, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const sortable = new Map(
  ["time", "module", "facility", "user", "ip", "message"].map((column) => [column, column]),
);

export const router = createRouter();

router.get(
  "/syslog",
  route("SYSTEM_LOG", "SYSTEM_LOG_GET", "failures", async ({ query }) => {
    const { draw, ...page } = tableRequest(query, sortable);
    const order = page.order.filter(([, direction]) => /^(asc|desc)$/i.test(direction));
    const pulled = await models.SysLogEvent.pull({ ...page, order });
    const rows = isOk(pulled) ? pulled.data : { recordsTotal: 0, recordsFiltered: 0, data: [] };
    const data = { limit: query.length, offset: query.start, draw, ...rows };
    if (isOk(pulled) || pulled.status === "ERROR_NOT_FOUND") return { key: "SYSTEM_LOG_GET_OK", data };
    if (pulled.status === "ERROR") return { key: "SYSTEM_LOG_GET_ERROR", details: because(pulled), data };
    return { key: "DEFAULT_MESSAGE", text: pulled.message, data };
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
