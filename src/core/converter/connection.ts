import type { Line } from "../controllerClass.ts";
import type { VantelClient, WriteResult } from "../vantelClient.ts";
import { addressOf, CMD_TYPE, VantelOutgoingPacket } from "../vantelProtocol.ts";
import type { Silence } from "./silence.ts";

type Request = Parameters<VantelClient["write"]>;

/** In milliseconds, for an answer to a command that others wait for. */
const HURRIED_ANSWER = 300;

const whoAreYou = new VantelOutgoingPacket(CMD_TYPE.GET_FULL_INFO).getGenericFormat();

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
  hurry(): Line {
    const write: Line["write"] = (data, withResponse, _, findReply) =>
      this.send([data, withResponse, HURRIED_ANSWER, findReply], () => {});
    return { connState: this.connState, props: this.props, write };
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
    const reply = await this.client.write(...request);
    const [, , , isFrame] = request;
    this.hasAnswered ||= isFrame !== undefined && !isUnanswered(reply);
    const address = typeof request[0] === "string" ? 0 : addressOf(request[0]);
    if (!address) return reply;
    if (!isUnanswered(reply)) this.silence.hear(address);
    else if (!this.isOver && !isUnanswered(await this.client.write(whoAreYou))) onSilence(address);
    return reply;
  }
}

/** A serial line tells it by an empty reply. */
function isUnanswered(reply: WriteResult): boolean {
  return reply.status !== "OK" || reply.payload === null;
}
