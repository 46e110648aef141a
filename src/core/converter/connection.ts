import type { Line } from "../controllerClass.ts";
import type { VantelClient, WriteResult } from "../vantelClient.ts";

/**
 * One connection of a converter's line, from its opening until it closes. Whatever began on it ends with it: its
 * later exchanges fail at once, although the same client may have connected again.
 */
export class Connection implements Line {
  /** The converter has told on it who it is: a serial port also opens with something else behind it. */
  hasAnswered = false;
  private isOver = false;

  constructor(
    readonly client: VantelClient,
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

  async write(...request: Parameters<VantelClient["write"]>): Promise<WriteResult> {
    if (this.isOver) return { status: "ERROR_WRITE_FAULT", message: "Connection set close by host." };
    return this.client.write(...request);
  }

  /** Also ends it while the client stays open, because another object goes on with it. */
  readonly end = (): void => {
    if (this.isOver) return;
    this.isOver = true;
    this.client.emitter.off("close", this.end);
    this.onEnd();
  };
}
