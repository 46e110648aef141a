import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, failure, ok, unexpected } from "../utils/response.ts";
import { primaryKey, type Row, stamps, string, text } from "./database/columns.ts";
import { ExchangeableModel } from "./database/model.ts";
import { defineTable } from "./database/table.ts";
import { utcTimeZones } from "./utcTimeZones/zones.ts";

const columns = {
  id: primaryKey(),
  countryCode: string(),
  countryName: string(),
  zoneName: text(),
  /** Seconds as decimal text, east of UTC positive. */
  gmtOffset: string(),
  ...stamps,
};

type Columns = typeof columns;
export type UtcTimeZoneRow = Row<Columns>;

const log = new Log("UTC_TIME_ZONE", undefined);

/** The offsets from UTC that a controller's clock can have. Everywhere else a zone is named by its id. */
export class utcTimeZone extends ExchangeableModel<Columns> {
  static readonly definition = defineTable("utcTimeZones", columns);

  private readonly lookUps = new Map<number, Promise<BasicResponse<number>>>();

  /** A table with any row counts as filled, so the rows come all at once or not at all. */
  override async default(): Promise<BasicResponse<undefined>> {
    const result = await attempt(async () => {
      if (!(await this.table.findOne())) {
        log.warn("Init UTC time zone in base");
        await this.table.insertAll(utcTimeZones);
      }
      return ok("Time zones are in base.");
    }, unexpected("Init timer zone in base"));
    if (result.status !== "OK") log.error("Init timer zone in base", result.data);
    return result;
  }

  /** Answers milliseconds. A whole bus of controllers asks at once, and shares one look-up. */
  getGMTOffset(id: number): Promise<BasicResponse<number>> {
    const lookUp = this.lookUps.get(id) ?? this.lookUp(id).finally(() => this.lookUps.delete(id));
    this.lookUps.set(id, lookUp);
    return lookUp;
  }

  private lookUp(id: number): Promise<BasicResponse<number>> {
    return attempt(async () => {
      const zone = await this.table.findById(id);
      return zone
        ? ok("getGMTOffset pull ok", Number.parseInt(zone.gmtOffset ?? "", 10) * 1000)
        : failure("ERROR_NOT_FOUND", "getGMTOffset", {});
    }, unexpected("getGMTOffset catch error"));
  }

  /** The zones with this offset in seconds. */
  getAllByPrm(gmtOffset: number): Promise<BasicResponse<UtcTimeZoneRow[]>> {
    return attempt(
      async () =>
        ok("getGMTOffset pull ok", await this.table.find({ where: { gmtOffset: String(gmtOffset) } })),
      unexpected("getGMTOffset catch error"),
    );
  }
}
