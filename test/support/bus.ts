import { type Frame, readFrame, replyFrame } from "../../simulator/frame.ts";
import { type Site, type SiteOptions, startSite } from "../../simulator/index.ts";
import type { Bus, Line } from "../../src/core/controllerClass.ts";
import { HEADER_BYTE } from "../../src/core/vantelProtocol.ts";
import { TcpClient } from "../../src/utils/tcpClient.ts";

/** A simulated site and an open line to it. */
export async function openBus(
  options?: SiteOptions,
): Promise<{ site: Site; bus: Bus; close(): Promise<void> }> {
  const site = await startSite(options);
  const line = new TcpClient({ type: "TCP", address: "127.0.0.1", port: site.port });
  await line.connect();
  const close = async () => {
    await line.close();
    await site.stop();
  };
  return { site, bus: { header: HEADER_BYTE, line }, close };
}

/** A line to a controller whose answers are given in hexadecimal; the last one repeats. It keeps the requests. */
export function lineAnswering(...answers: string[]): Line & { readonly requests: Frame[] } {
  const requests: Frame[] = [];
  return {
    requests,
    connState: "CONNECTED",
    props: { type: "TCP" },
    async write(data) {
      const request = readFrame(Buffer.from(data)) as Frame;
      requests.push(request);
      const answer = Buffer.from(answers[requests.length - 1] ?? answers.at(-1) ?? "", "hex");
      const payload = replyFrame(request, Buffer.concat([request.payload.subarray(0, 2), answer]));
      return { status: "OK", message: "", payload };
    },
  };
}
