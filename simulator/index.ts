import { Site, type SiteOptions } from "./site.ts";

export type { Controller, ControllerOptions } from "./controller.ts";
export { mixedControllers } from "./converter.ts";
export type { Site, SiteOptions } from "./site.ts";
export { plugInReader, plugInStranger } from "./usbDevices.ts";

/** Starts a simulated converter with its controllers, which answers on a TCP port. */
export async function startSite(options: SiteOptions = {}): Promise<Site> {
  const site = new Site(options);
  await site.online();
  return site;
}
