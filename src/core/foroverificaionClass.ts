/*
 * Sends passages at the doors to connected screens as they happen, and answers questions about
 * past ones from the journal. `init` subscribes to the gateway's events and looks for a port;
 * every handshake then passes `refusalOf` before `connect` enters the screen in `connPool`. `show`
 * takes each event to the screens in that pool whose filter admits it. The check of the handshake
 * is repeated while a screen is connected, so a lost admission ends the connection. `getEvents`
 * needs neither port nor screens, and `stop` ends subscription, screens and server.
 */
import { once } from "node:events";
import type { IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { type WebSocket, WebSocketServer } from "ws";
import type { AccessGateWayEventRow } from "../models/accessGateWay.ts";
import type { Models } from "../models/registry.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../utils/response.ts";
import { createWebServer } from "../utils/webServer.ts";
import type { AccessEvent, AccessGateWayClass } from "./accessGatewayClass.ts";
import { codeDec2Hex_, instantAt } from "./helpers.ts";
import { withStatus } from "./outcome.ts";
import { isSeen, readFilter } from "./photoVerification/filter.ts";
import { log } from "./photoVerification/log.ts";
import { FVProcessorClass } from "./photoVerification/processor.ts";
import { type FVSnaphot, snapshotOf } from "./photoVerification/snapshot.ts";

export type { FVSnaphot } from "./photoVerification/snapshot.ts";

/** Answers the HTTP status with which a handshake is refused. It is asked again later, whether the session still holds. */
export type Guard = (handshake: IncomingMessage) => Promise<number | undefined>;

/**
 * A screen that is no longer admitted can stay connected for about this long, plus the time the
 * guard takes to answer.
 */
const GUARD_INTERVAL_MS = 1000;

/** A filter with thousands of ids is shorter. The library alone would put 100 MB together for each screen. */
const LONGEST_MESSAGE = 64 * 1024;

/** How many records of the past the first page of a screen is chosen from. */
const HISTORY = 100;

/**
 * Shows whoever sits at a screen the photo of everybody who passes a door. The screens connect to a port of its own,
 * the first free one of a range.
 */
export class FotoVerificationClass {
  /**
   * Entries are removed by the callback that `connect` gives to the screen, not by whoever
   * destroys it.
   */
  readonly connPool = new Map<string, FVProcessorClass>();
  /**
   * Null until `init` has found a port. It holds the port really taken, which differs from the one
   * asked for when that was 0.
   */
  readonly info: { port: number | null } = { port: null };
  readonly props = {
    startPort: Number.parseInt(process.env.WS_PORT_START || "3000", 10),
    endPort: Number.parseInt(process.env.WS_PORT_END || "3010", 10),
  };

  private readonly accessGateWay: AccessGateWayClass;
  /**
   * One bound function kept in a field: `stop` has to hand `off` the same one that `init` gave to
   * `on`, or the subscription would remain.
   */
  private readonly transmit = (event: AccessEvent) => log.watch("TRANSMIT", this.show(event));
  /**
   * Ordinary requests get a 404; this port serves nothing but upgrades to WebSocket.
   */
  private readonly server = createWebServer((_request, response) => response.writeHead(404).end()).server;
  private readonly sockets = new WebSocketServer({
    noServer: true,
    path: "/fotoverification",
    maxPayload: LONGEST_MESSAGE,
    // No status means admission; a status such as 401 is what the refused client gets. `refusalOf`
    // turns a failing guard into 500, so the handshake is answered in that case, too.
    verifyClient: ({ req }, done) =>
      void this.refusalOf(req).then((refusal) => done(refusal === undefined, refusal)),
  });

  constructor(
    private readonly models: Models,
    accessGateWay: AccessGateWayClass | undefined,
    private readonly guard: Guard,
  ) {
    if (!accessGateWay) throw new Error("FotoVerificationClass: accessGateWay doesnt set. Check It");
    this.accessGateWay = accessGateWay;
  }

  /** Without a free port the server goes on, and the screens get none. */
  async init(): Promise<BasicResponse> {
    log.console("INIT", "NEW_WEB_SOCKET_START");
    // With `noServer` the library doesn't listen by itself and has to be handed each upgrade. It
    // calls `verifyClient` on the way, so `connect` sees admitted screens only.
    this.server.on("upgrade", (request, socket, head) =>
      this.sockets.handleUpgrade(request, socket, head, (screen) => this.connect(screen, request)),
    );
    // Node throws an "error" event that has no listener. A taken port is logged here and also
    // makes `startListen` fail, which leads to the next port.
    this.server.on("error", (error) =>
      log.console("LISTEN", "FOTOVERIFICATION_WS_ERROR", ` MESSAGE: [${error}]`),
    );
    // Stays subscribed even when no port is found. `show` then ends early, as the pool is empty.
    this.accessGateWay.eventTransmiter.on("AGW_ACCESS_EVENT", this.transmit);
    const listening = await this.startListenWithtrys();
    if (!isOk(listening)) {
      log.fault("INIT", listening);
      return listening;
    }
    this.info.port = listening.data;
    const done = ok(`Start listen done successfully. ${listening.message}`);
    log.console("LISTEN", "FOTOVERIFICATION_LISTEN_OK", ` MESSAGE: [${done}]`);
    return done;
  }

  stop(): void {
    this.accessGateWay.eventTransmiter.off("AGW_ACCESS_EVENT", this.transmit);
    // Closing the server alone wouldn't end connections that have already been upgraded. Entries
    // may vanish from the map during this loop, which its iteration allows.
    for (const screen of this.connPool.values()) screen.destroy();
    this.server.close();
  }

  /** What happened last, the newest first. The filter narrows the records of the journal's head, and finds no others. */
  getEvents(filter: Parameters<typeof readFilter>[0], limit?: number): Promise<BasicResponse<FVSnaphot[]>> {
    // What `readFilter` and `unwrap` throw becomes the answer, so callers check a status.
    return attempt(async () => {
      const asked = readFilter(filter);
      const records = unwrap(await this.models.AccessGateWayEvent.history(0, HISTORY));
      // Worked out for all records before any is filtered out, because `place` below is the index
      // in the unfiltered list.
      const instants = await Promise.all(records.map((record) => this.instantOf(record)));
      const seen = records.flatMap(({ employee, departments, entity, number, ...record }, place) => {
        // Only the first department counts, for the filter as well as for the name. `show` does
        // the same.
        const [department] = departments ?? [];
        if (!employee || !isSeen(asked, { ...record, departmentId: department?.id })) return [];
        const names = { department: department?.name ?? null, workZone: entity?.name ?? null };
        const passage = { identifier: codeDec2Hex_(String(number)), instant: instants[place] ?? 0 };
        return [snapshotOf(employee, { ...record, ...names, ...passage })];
      });
      // Has to precede the cut, which keeps the first `limit` records. Without a limit all that
      // were found are returned, with 0 none.
      seen.sort((one, other) => other.instant - one.instant);
      return ok("Pull and filtering event done successfully", seen.slice(0, limit));
    });
  }

  private async instantOf({
    instant,
    time,
    utcTimeZoneId,
    createdAt,
  }: AccessGateWayEventRow): Promise<number> {
    // Records without a stored instant get one worked out from their time, the offset of their
    // time zone and the time of their creation. An offset that can't be read is passed on as
    // undefined and doesn't fail the history.
    if (instant !== null) return instant;
    const offset = utcTimeZoneId ? await this.models.utcTimeZone.getGMTOffset(utcTimeZoneId) : undefined;
    return instantAt(time ?? 0, offset && isOk(offset) ? offset.data : undefined, createdAt.getTime());
  }

  private async startListenWithtrys(): Promise<BasicResponse<number>> {
    const { startPort, endPort } = this.props;
    if (startPort > endPort) {
      const refusal = failure(
        "ERROR_INVALID_DATA",
        "Start port have to less than end port. Switch to Bigger.",
      );
      log.console("LISTEN", "FOTOVERIFICATION_PORT_SWITCH_WARN", ` MESSAGE: [${refusal}]`);
    }
    const first = Math.min(startPort, endPort);
    let listening = await this.startListen(first);
    // One port after the other on the same server: 3000 to 3010 gives up to eleven attempts. When
    // all fail, the last failure is the answer.
    for (let port = first + 1; !isOk(listening) && port <= endPort; port++)
      listening = await this.startListen(port);
    return listening;
  }

  private startListen(port: number): Promise<BasicResponse<number>> {
    return attempt(async () => {
      // `once` rejects when the server emits "error" before "listening", so a taken port ends the
      // wait.
      await once(this.server.listen(port), "listening");
      const { port: taken } = this.server.address() as AddressInfo;
      const done = ok(`WS server start successfully. On port:[${taken}]`, taken);
      log.console("LISTEN", "FOTOVERIFICATION_WS_SERVER_OK", ` MESSAGE: [${done}]`);
      return done;
    });
  }

  private connect(socket: WebSocket, handshake: IncomingMessage): void {
    const { remotePort } = handshake.socket;
    log.console("CONNECT", "NEW_WEB_SOCKET_INFO", ` REMOTE_PORT: [${remotePort}]`);
    const id = `${Date.now()}_${remotePort}`;
    // The callback uses `timer`, which is declared further down. It must not be called before
    // `connect` has got there.
    const screen = new FVProcessorClass(socket, id, () => {
      clearInterval(timer);
      this.connPool.delete(id);
    });
    this.connPool.set(id, screen);
    const timer = setInterval(async () => {
      // A check already under way when the screen closes can still end up here, so `destroy` has
      // to bear being called again.
      if ((await this.refusalOf(handshake)) !== undefined) screen.destroy();
    }, GUARD_INTERVAL_MS);
  }

  private async refusalOf(handshake: IncomingMessage): Promise<number | undefined> {
    // A screen that has lost us says so. One that is told of nobody looks like a quiet door.
    if (this.accessGateWay.isLate) return 503;
    try {
      // The `await` is needed: without it a rejected guard would bypass the `catch` below.
      return await this.guard(handshake);
    } catch (error) {
      log.fault("CONNECT", error);
      return 500;
    }
  }

  /** Of the two records of a passage between zones, one is hidden. */
  private async show(event: AccessEvent): Promise<void> {
    const { emploeeProps: employee, displayFlag, entityId = null, code: identifier } = event;
    if (!employee || displayFlag === false) return;
    const [department] = employee.departmentsInfo;
    const passage = { ...event, employeeId: employee.id, departmentId: department?.id };
    // Chosen before the zone is read, so that a passage nobody watches costs no query. A screen
    // may close during that read and is still sent to.
    const screens = [...this.connPool.values()].filter((screen) => screen.sees(passage));
    if (screens.length === 0) return;
    const place = { department: department?.name, workZone: await this.zoneName(entityId) };
    const person = { ...employee, imgDist: employee.imgDist ?? "" };
    // Turned into text once, and the same text goes to every chosen screen.
    const snapshot = JSON.stringify(snapshotOf(person, { ...event, ...place, identifier }));
    for (const screen of screens) screen.send(snapshot);
  }

  private async zoneName(id: number | null): Promise<string | null> {
    if (id === null) return null;
    const read = await this.models.Entity.getEntitysShortInfo([id]);
    if (isOk(read)) return read.data[0]?.name ?? null;
    // A zone that can't be read is logged and has no name; the passage is shown all the same.
    log.console("TRANSMIT", "ENTITY_GET_ERROR", `  ID: [${id}]${withStatus(read)}`);
    return null;
  }
}
