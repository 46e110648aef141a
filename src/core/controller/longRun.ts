/**
 * Work that takes many exchanges with a controller: reading its journal, writing all its cards.
 *
 * Such a run is a plain function `(controller, bus) => Promise<BasicResponse>`. A step of the converter's round (see
 * `converter/laps.ts`) visits the controller and says `turn.goOn(controller, run)`. That begins the run, or goes on with it
 * where it was, and answers its result once it has ended, or nothing while it hasn't. A function is one run of its
 * controller at a time; two functions are two runs, and neither waits for the other.
 *
 * What a run may rely on:
 * - Each `write` on its line waits for the run's turn, and uses the connection that is open by then. A request whose
 *   connection was lost goes out again on the next one: send none that must not arrive twice.
 * - Nobody waits for it. Between any two exchanges, and while it is busy with the database, evacuations and operators'
 *   commands go out, and after a second the other doors have their turn. It can be minutes until its own comes again:
 *   what may have changed meanwhile (`controller.info`, the fire lock) has to be read anew.
 * - A request that names another address than its controller has by now is refused, and never reaches that other door.
 * - After `setRepairState` the next exchange waits until the controller is polled again.
 * - It ends with its controller's object: the exchange that it waits for never comes back, and nothing behind it runs,
 *   not even a `finally`. So it holds no transaction, and nothing else that others wait for, during an exchange.
 */
import type { BasicResponse } from "../../utils/response.ts";
import type { WriteResult } from "../vantelClient.ts";
import { addressOf, HEADER_BYTE } from "../vantelProtocol.ts";
import type { Bus, Controller, Line } from "./types.ts";

export type Run = (controller: Controller, bus: Bus) => Promise<BasicResponse>;

/** In milliseconds. A run that leaves the line idle for longer waits for its next turn. */
const LONGEST_PAUSE = 100;

interface Waiting {
  readonly request: Parameters<Line["write"]>;
  readonly answer: (reply: WriteResult) => void;
}

/** A run, and the line of its own on which it waits for its turns. */
export class LongRun<Result = unknown> {
  isOver = false;
  readonly result: Promise<Result>;
  private waiting: Waiting | undefined;
  private wake = () => {};

  constructor(
    work: (bus: Bus) => Promise<Result>,
    private connection: Line,
    private readonly refuse: (request: Waiting["request"]) => WriteResult | undefined = () => undefined,
  ) {
    this.result = work({ header: HEADER_BYTE, line: this.ownLine() });
    const end = () => {
      this.isOver = true;
      this.wake();
    };
    this.result.then(end, end);
  }

  /** Waits until it has something to send, but not while it is busy with other things for long. */
  async needsLine(): Promise<boolean> {
    if (!this.waiting && !this.isOver)
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, LONGEST_PAUSE);
        this.wake = () => {
          clearTimeout(timer);
          resolve();
        };
      });
    return this.waiting !== undefined;
  }

  /** Sends what waits. If the connection is lost on the way, it goes on waiting for the next. */
  async exchange(connection: Line): Promise<void> {
    const { waiting } = this;
    if (!waiting) return;
    this.connection = connection;
    this.waiting = undefined;
    const reply = this.refuse(waiting.request) ?? (await connection.write(...waiting.request));
    const isLost = connection.connState !== "CONNECTED" && !["OK", "ERROR_TIMEOUT"].includes(reply.status);
    if (isLost) this.waiting = waiting;
    else waiting.answer(reply);
  }

  private ownLine(): Line {
    const connectionProps = () => this.connection.props;
    return {
      connState: "CONNECTED",
      get props() {
        return connectionProps();
      },
      write: (...request) =>
        new Promise((answer) => {
          this.waiting = { request, answer };
          this.wake();
        }),
    };
  }
}

/** The runs of one controller that have begun, and whose results nobody has taken yet. */
export class Runs {
  private readonly begun = new Map<Run, LongRun<BasicResponse>>();

  constructor(private readonly controller: Controller) {}

  isUnderWay(work: Run): boolean {
    return this.begun.has(work);
  }

  /** Begins a run or goes on with it, for as long as the line is lent. Answers its result once it has ended. */
  async goOn(
    work: Run,
    connection: Line,
    lend: (run: LongRun) => Promise<void>,
  ): Promise<BasicResponse | undefined> {
    const run =
      this.begun.get(work) ??
      new LongRun(
        (bus) => work(this.controller, bus),
        connection,
        (request) => this.refuse(request),
      );
    this.begun.set(work, run);
    await lend(run);
    if (!run.isOver) return undefined;
    this.begun.delete(work);
    return run.result;
  }

  private refuse([data]: Waiting["request"]): WriteResult | undefined {
    const { idOnBus } = this.controller.props;
    if (typeof data === "string" || addressOf(data) === idOnBus) return undefined;
    return { status: "ERROR_INVALID_DATA", message: `The controller has moved on the bus: [${idOnBus}]` };
  }
}
