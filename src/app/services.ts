import { assaignSystemSettings } from "../core/global.ts";
import type { Core } from "../core/registry.ts";
import { SytemSettingsClass } from "../core/systemSettingsClass.ts";
import { SystemUserClass } from "../core/systemUserClass.ts";
import { models } from "../models/index.ts";

/** Makes one service, or a few that belong together, and puts them into the registry. */
export type CoreStep = (core: Core) => void | Promise<void>;

/** Every step relies on those before it, and starts when they have finished. */
export const coreSteps: CoreStep[] = [
  async (core) => {
    core.SytemSettings = await SytemSettingsClass.build(models);
    assaignSystemSettings(core.SytemSettings);
  },
  (core) => {
    core.SystemUser = new SystemUserClass();
    core.SystemUser.init();
  },
];
