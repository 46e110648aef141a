import { type BasicResponse, failure } from "../../utils/response.ts";
import type { QueueEntry } from "./types.ts";

/** How long somebody waits for a command to be sent. */
const PATIENCE_MS = 10_000;

interface Command extends QueueEntry {
  readonly answer: (result: BasicResponse) => void;
  timer?: NodeJS.Timeout;
}

/** The operators' commands to the controllers of one converter, in the order in which they came. */
export class CommandQueue {
  private readonly waiting = new Set<Command>();

  /** Answers when the command has run or was refused. */
  push(entry: QueueEntry): Promise<BasicResponse> {
    return new Promise((answer) => {
      const command: Command = { ...entry, answer };
      if (entry.refusal)
        command.timer = setTimeout(() => {
          this.remove(command).answer(failure("ERROR_TIMEOUT", "The line was busy for too long"));
        }, PATIENCE_MS);
      this.waiting.add(command);
    });
  }

  /** The oldest command, which leaves the queue with that. */
  take(): Command | undefined {
    const [oldest] = this.waiting;
    return oldest && this.remove(oldest);
  }

  /** Answers each command for which there is a refusal, and keeps the others. */
  refuse(refusalOf: (entry: QueueEntry) => BasicResponse | undefined): void {
    for (const command of this.waiting) {
      const refusal = refusalOf(command);
      if (refusal) this.remove(command).answer(refusal);
    }
  }

  /** Once the line is lost, nobody is kept waiting: the door must not open when the line is back. */
  refuseAwaited(): void {
    const lost = failure("ERROR_BUSY", "Conveter in DISCONNECTED");
    this.refuse(({ refusal }) => refusal && (refusal() ?? lost));
  }

  private remove(command: Command): Command {
    clearTimeout(command.timer);
    this.waiting.delete(command);
    return command;
  }
}
