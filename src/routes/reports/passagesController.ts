import { models } from "../../models/index.ts";
import { orElse, recordOf, whole } from "../frame/fields.ts";
import { idsOf } from "../frame/read.ts";
import { route } from "../frame/route.ts";
import { createRouter } from "../frame/router.ts";
import { refusal, resultAnswer } from "./answers.ts";

export type { PassagesReport } from "../../models/accessGateWay.ts";

export const router = createRouter();

const keys = {
  OK: "REPORTS_PASSAGES_GET_OK",
  ERROR: "REPORTS_PASSAGES_GET_ERROR",
  ERROR_INVALID_PARAMETER: "REPORTS_PASSAGES_GET_ERROR_INVALID_PARAMETER",
  ERROR_NOT_FOUND: "REPORTS_PASSAGES_GET_ERROR_NOT_FOUND",
  UNEXPTED_ERROR: "REPORTS_PASSAGES_GET_ERROR_UNEXPTED",
} as const;

/** How often each zone was entered and left. Without an end it goes on until now. */
router.get(
  "/reports/passages",
  route("REPORTS", "REPORTS_PASSAGES", "failures", async ({ query }) => {
    const where = recordOf(query, filter, refusal(keys.ERROR_INVALID_PARAMETER));
    return resultAnswer(await models.AccessGateWayEvent.passagesReport({ where }), keys);
  }),
);

/** What can't be an id is left out, and a list of nothing else chooses nobody in particular. */
const listed = (sent: unknown) => {
  const ids = idsOf(sent);
  return ids.length > 0 ? ids : undefined;
};

const filter = {
  fromDate: whole,
  toDate: orElse(whole, undefined),
  confirmedPassages: (sent: unknown) => sent === "true" || sent === "1",
  selectedPersons: listed,
  selectedZones: listed,
};
