import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";

/** Stands between a server and its PostgreSQL, which can so be taken away from it. */
export class DatabaseLine {
  private readonly sockets = new Set<Socket>();
  private state: "open" | "away" | "hanging" = "open";
  private readonly listener = createServer((client) => this.join(client));

  private constructor(private readonly databasePort: number) {}

  static async to(databasePort: number): Promise<DatabaseLine> {
    const line = new DatabaseLine(databasePort);
    await once(line.listener.listen(0, "127.0.0.1"), "listening");
    return line;
  }

  get port(): number {
    return (this.listener.address() as AddressInfo).port;
  }

  /** While the database is away connections break, and while it hangs nothing is answered. */
  set(state: "open" | "away" | "hanging"): void {
    this.state = state;
    for (const socket of this.sockets) {
      if (state === "away") socket.destroy();
      else if (state === "hanging") socket.pause();
      else socket.resume();
    }
  }

  close(): void {
    this.set("away");
    this.listener.close();
  }

  private join(client: Socket): void {
    if (this.state === "away") {
      client.destroy();
      return;
    }
    const database = connect(this.databasePort, "127.0.0.1");
    const ends = [client, database] as const;
    for (const [from, to] of [ends, ends.toReversed() as unknown as typeof ends]) {
      this.sockets.add(from);
      from.on("data", (bytes) => to.write(bytes));
      from.on("error", () => {});
      from.on("close", () => {
        this.sockets.delete(from);
        to.destroy();
      });
      if (this.state === "hanging") from.pause();
    }
  }
}
