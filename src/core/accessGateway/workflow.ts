import { PAIR_TIME_OFFSET_MS } from "../../models/accessGateWay.ts";
import { RowState } from "../../models/database/removal.ts";
import type { PassPointRow } from "../../models/passPoints.ts";
import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, isOk, ok, unwrap } from "../../utils/response.ts";
import { EventSource } from "../vantel_event_info.ts";
import type { AGWEventGeneratorClass } from "./eventGenerator.ts";
import type { AccessEvent, LastAccess } from "./types.ts";

const { EVENT_SOURCE_INSIDE: ENTRY, EVENT_SOURCE_OUTSIDE: EXIT } = EventSource;

/** Makes the records of the access journal out of events: where each belongs, and one or two of them. */
export class AccessWorkflow {
  constructor(
    private readonly models: Models,
    private readonly eventTransmiter: AGWEventGeneratorClass,
  ) {}

  /** Answers with the records written. */
  makeAccessEventFlow(event: AccessEvent): Promise<BasicResponse<LastAccess[]>> {
    return attempt(async () => {
      const { Controller, PassPoint } = this.models;
      const [passPoint, controller] = await Promise.all([
        PassPoint.getByControllerId(event.cntrlId),
        Controller.getProps(event.cntrlId),
      ]);
      const point = passPoint.status === "ERROR_NOT_FOUND" ? undefined : unwrap(passPoint);
      if (point?.state) {
        await this.takeGuestCard(event, point);
        return ok("Makes pass point event done succseffully.", await this.pass(event, point));
      }
      const record = await this.push({ ...event, entityId: unwrap(controller).entityId });
      return ok("Makes ones Access Workflow evnts done succseffully.", [record]);
    });
  }

  /**
   * A zone is left and, a little later, another one entered. The journal finds the two by that difference and shows
   * the one in whose direction the door was passed.
   */
  private async pass(event: AccessEvent, point: PassPointRow): Promise<LastAccess[]> {
    const { direction, time } = event;
    const { insideEntityId: inside, outsideEntitysId: outside } = point;
    const [left, entered] = direction === EXIT ? [inside, outside] : [outside, inside];
    const common = { ...event, passPointId: point.id, exitZone: direction === EXIT && outside === null };
    const records: LastAccess[] = [];
    if (left)
      records.push(
        await this.push({ ...common, entityId: left, direction: EXIT, displayFlag: direction === EXIT }),
      );
    if (entered) {
      const entry = { entityId: entered, direction: ENTRY, displayFlag: direction === ENTRY };
      records.push(await this.push({ ...common, ...entry, time: time + PAIR_TIME_OFFSET_MS }));
    }
    return records;
  }

  /** Listeners hear of people before the record is stored. */
  private async push(event: AccessEvent): Promise<LastAccess> {
    const { emploeeProps, exitZone, identProps, code, ...fields } = event;
    if (emploeeProps) this.eventTransmiter.transmit({ ...event });
    const number = Number.parseInt(code || "0", 16);
    const record = { ...fields, number, employeeId: emploeeProps?.id ?? null };
    return { ...unwrap(await this.models.AccessGateWayEvent.push(record)), exitZone };
  }

  /** A guest who leaves the site can't come back with the same card, if the card says so. */
  private async takeGuestCard({ identProps, direction }: AccessEvent, point: PassPointRow): Promise<void> {
    const isLeaving = direction === EXIT && point.outsideEntitysId === null;
    if (!isLeaving || !identProps?.isGuest || !identProps.isActiveInTheZone) return;
    if (identProps.active !== RowState.ON) return;
    const result = await this.models.Identifier.disactive(identProps.id);
    if (isOk(result) || result.status === "ERROR_ALREADY_EXIST") console.log(String(result));
    else console.error(String(result));
  }
}
