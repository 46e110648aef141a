import {
  attempt,
  type BasicResponse,
  BasicResponseFromError,
  failure,
  isOk,
  ok,
} from "../../utils/response.ts";
import { normalizeEventReadPointer } from "./eventRing.ts";
import { ownAgeOf } from "./fireEvents.ts";
import { ringSize } from "./journalNews.ts";
import { log } from "./log.ts";
import { writeCurrentTime } from "./registers.ts";
import type { Bus, Controller } from "./types.ts";

const SUB_MODULE = "SYNC_TIME_THREAD";

const TIME_HYST_DEF_VALUE_MS = 10_000;

/** A clock that is off by more has begun anew, or was set by somebody else. */
const DRIFT_MS = 300_000;

/** Sets a controller's clock to the time of day in its zone when it is more than a little off. */
export function syncTimeThread(controller: Controller, { header, line }: Bus): Promise<BasicResponse> {
  const { info, journal, props } = controller;
  return attempt(
    async () => {
      // The line doesn't wait for the database. A new zone is known by the next visit.
      log.watch(SUB_MODULE, props.timeZoneCheck());
      if (!info.flags) return failure("ERROR_NOT_READY", "Flags not init");
      const { GMTOffset, id } = props.utcTimeZone;
      if (GMTOffset === undefined) {
        log.console(
          SUB_MODULE,
          "GMT_OFFSET_GET_ERROR_INVALID_DATA",
          ` S/N [${props.serial}] ZONE ID: [${id}]`,
        );
        return failure("ERROR_INVALID_DATA", "The time zone is not known");
      }
      const doorTime = Date.now() + GMTOffset;
      const shown = controller.time?.stamp ?? 0;
      journal.newClockLead = Math.round(ownAgeOf(controller, Date.now()) ?? GMTOffset);
      // What is read late was written by the clock that it came back with.
      if (journal.wasAway || !journal.isLate) journal.clockLead = journal.newClockLead;
      if (Math.abs(doorTime - shown) <= TIME_HYST_DEF_VALUE_MS) {
        controller.setOnlineState();
        return ok("Sync time thread done successfully, nothing to sync.");
      }

      if (Math.abs(doorTime - shown) > DRIFT_MS)
        journal.misdatedUntil =
          normalizeEventReadPointer(info.lastWrittenAddres, ringSize(controller)) ?? undefined;
      log.console(SUB_MODULE, "TIME_GET_NOT_EQUAL", ` current: [${doorTime}] chek: [${shown}]`);
      const written = await writeCurrentTime(props.idOnBus, header, doorTime, line);
      if (!isOk(written)) {
        const details = ` S/N :[${props.serial}] MESSAGE: [${written.message}]`;
        log.console(SUB_MODULE, "TIME_WRITE_ERROR", details);
        controller.setErrorState("TIME_WRITE_ERROR", details);
        return written;
      }
      journal.newClockLead = GMTOffset;
      log.report(SUB_MODULE, "TIME_WRITE_OK", ` S/N :[${props.serial}] TIME: [${doorTime}]`);
      controller.setOnlineState();
      return ok("Sync time thread done successfully", written);
    },
    (error) => {
      controller.setErrorState("UNEXPTED_ERROR", String(error));
      return new BasicResponseFromError(error);
    },
  );
}
