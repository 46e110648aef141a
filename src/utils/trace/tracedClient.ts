import type { Socket } from "node:net";
import { toHexString } from "../../core/helpers.ts";
import { describePacket } from "../../core/vantelProtocol.ts";
import type { LineProps, VantelClient, WriteResult } from "../line/vantelClient.ts";
import { isEnabled, writeLine } from "./trace.ts";

type LineClass<Client extends VantelClient = VantelClient> = new (line: LineProps, socket?: Socket) => Client;

/** A kind of line that writes its exchanges into the trace while that is on. */
export function withTrace<Client extends VantelClient>(Transport: LineClass<Client>): LineClass<Client> {
  abstract class TracedClient extends (Transport as LineClass) {
    override async write(...request: Parameters<VantelClient["write"]>): Promise<WriteResult> {
      if (!isEnabled()) return super.write(...request);
      const [data, withResp = true] = request;
      const label = labelOf(this.props);
      const startedAt = performance.now();
      writeLine(`${label} -> ${describeRequest(data)}${withResp ? "" : " (без ответа)"}`);
      const result = await super.write(...request);
      const elapsed = `(+${Math.round(performance.now() - startedAt)} мс)`;
      const outcome = describeResult(result, withResp);
      if (outcome) writeLine(`${label} ${outcome} ${elapsed}`);
      return result;
    }
  }
  return TracedClient as unknown as LineClass<Client>;
}

function labelOf({ type, address, client, port }: LineProps): string {
  return `[${type ?? "?"} ${address || client || "?"}:${port ?? "?"}]`;
}

/** A text opens a proxy line and holds the key to it: none of it is written. */
function describeRequest(data: Uint8Array | string): string {
  return typeof data === "string" ? " | TEXT" : describeBytes(data, true);
}

function describeResult(result: WriteResult, withResp: boolean): string | null {
  if (result.payload instanceof Uint8Array) return `<- ${describeBytes(result.payload, false)}`;
  if (result.status === "OK" && !withResp) return null;
  const { code, message } = (result.payload ?? {}) as { code?: string; message?: string };
  const cause = result.payload ? ` ${code ?? message ?? ""}` : "";
  return `!! ${result.status} ${result.message}${cause}`;
}

function describeBytes(bytes: Uint8Array, isOutgoing: boolean): string {
  return `${toHexString(bytes, " ").toUpperCase()} | ${describePacket(bytes, isOutgoing)}`;
}
