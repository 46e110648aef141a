import type { Line } from "../controllerClass.ts";
import type { VantelClient, WriteResult } from "../vantelClient.ts";
import { addressOf, CMD_TYPE, isDamaged, isRepeatable, VantelOutgoingPacket } from "../vantelProtocol.ts";
import { AnswerTime } from "./answerTime.ts";
import type { Silence } from "./silence.ts";

type Request = Parameters<VantelClient["write"]>;

/** In milliseconds, for an answer to a command that others wait for. */
const HURRIED_ANSWER = 300;

/** How often a request goes out again as soon as its answer is overdue, before somebody slow is waited for. */
const QUICK_TRIES = 2;

/** In milliseconds. When a cable burns, many fall silent together, and the others can't wait for each of them. */
const FALL = 15_000;

export const whoAreYou = new VantelOutgoingPacket(CMD_TYPE.GET_FULL_INFO).getGenericFormat();

/**
 * One connection of a converter's line, from its opening until it closes. Whatever began on it ends with it: its
 * later exchanges fail at once, although the same client may have connected again.
 */
export class Connection implements Line {
  /** The converter has told on it who it is: a serial port also opens with something else behind it. */
  hasAnswered = false;
  /** How many requests have gone out. */
  sent = 0;
  private isOver = false;
  /** When a controller fell silent last, or could have. */
  private silentAt = Number.NEGATIVE_INFINITY;
  readonly answerTime = new AnswerTime();

  constructor(
    readonly client: VantelClient,
    private readonly silence: Silence,
    private readonly onEnd: () => void,
  ) {
    client.emitter.once("close", this.end);
  }

  get isOpen(): boolean {
    return !this.isOver;
  }

  get connState() {
    return this.isOver ? "DISCONNECTED" : this.client.connState;
  }

  get props() {
    return this.client.props;
  }

  write(...request: Request): Promise<WriteResult> {
    return this.send(request, (address) => this.silence.miss(address));
  }

  /** For commands that can't wait for controllers that may not be there. A slow answer makes nobody silent. */
  hurry(wait = Math.min(HURRIED_ANSWER, this.answerTime.limit)): Line {
    const write: Line["write"] = (data, withResponse, _, findReply) =>
      this.send([data, withResponse, wait, findReply], () => {});
    return { connState: this.connState, props: this.props, write };
  }

  /** In a fire any cable can burn, and doors that have to be held open can't wait until that shows. */
  expectSilence(): void {
    this.silentAt = performance.now();
  }

  /** Also ends it while the client stays open, because another object goes on with it. */
  readonly end = (): void => {
    if (this.isOver) return;
    this.isOver = true;
    this.client.emitter.off("close", this.end);
    this.onEnd();
  };

  /** A line closes after a few requests without an answer. It has to stay open for the others if only a controller is silent. */
  private async send(request: Request, onSilence: (address: number) => void): Promise<WriteResult> {
    if (this.isOver) return { status: "ERROR_WRITE_FAULT", message: "Connection set close by host." };
    this.sent++;
    const address = typeof request[0] === "string" ? 0 : (addressOf(request[0]) ?? 0);
    const reply = await this.insist(request, address);
    const [, , , isFrame] = request;
    this.hasAnswered ||= isFrame !== undefined && !isUnanswered(reply);
    if (!address) return reply;
    if (!isUnanswered(reply)) this.silence.hear(address);
    else if (!this.isOver && (await this.isThere())) {
      if (!this.silence.has(address)) this.expectSilence();
      onSilence(address);
    }
    return reply;
  }

  /** Any answer on a bus may get lost. That costs little more than the time which answers take there. */
  private async insist(request: Request, address: number): Promise<WriteResult> {
    const [data, withResponse, timeout, findReply] = request;
    const isPlain = findReply !== undefined && timeout === undefined;
    const begin = performance.now();
    const ask = async (patience = timeout) => {
      const reply = await this.client.write(data, withResponse, patience, findReply);
      if (isPlain && !isUnanswered(reply)) this.answerTime.learn(performance.now() - begin);
      return reply;
    };
    if (!isPlain || typeof data === "string" || !isRepeatable(data)) return ask();

    const areOthersGone = address > 0 && begin - this.silentAt < FALL;
    const quickTries = this.silence.has(address) ? 0 : QUICK_TRIES;
    for (let tries = areOthersGone ? 1 : 0; tries < quickTries; tries++) {
      const reply = await ask(this.answerTime.limit);
      if (!isLost(reply) || this.isOver) return reply;
    }
    // On a line that has become slow the converter is late, too.
    const isGone = areOthersGone && (await this.isThere(this.answerTime.limit));
    return ask(isGone ? this.answerTime.limit : undefined);
  }

  /** Whether the converter itself answers. */
  private async isThere(patience?: number): Promise<boolean> {
    return !isUnanswered(await this.client.write(whoAreYou, true, patience));
  }
}

function isLost(reply: WriteResult): boolean {
  if (reply.status !== "OK") return reply.status === "ERROR_TIMEOUT";
  return reply.payload === null || isDamaged(reply.payload);
}

/** A serial line tells it by an empty reply. */
function isUnanswered(reply: WriteResult): boolean {
  return reply.status !== "OK" || reply.payload === null;
}
