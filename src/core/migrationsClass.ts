/*
 * Takes a database schema from its stored version to a configured one. `CreateConfiguration` sorts
 * the steps into a list that begins with "base", `CheckSettings` turns the settings into a
 * direction, a target and whether to run, and `MigrationsClass` carries out the steps between. The
 * planner and the runner need that same ordered list: the planner compares version numbers, the
 * runner positions in the list. The plan itself starts nothing; its `startMigration` is for the
 * caller to heed.
 */
import { Log } from "../utils/logger.ts";
import { attempt, type BasicResponse, failure, isOk, ok } from "../utils/response.ts";

const planLog = new Log("MODELS_INDEX", process.env.MODELS_LOG_LEVEL);
const runLog = new Log("MIGRATIONS_CLASS", process.env.MODELS_LOG_LEVEL);

export const DirectionType = { UP: "up", DOWN: "down" } as const;

export type DirectionType = (typeof DirectionType)[keyof typeof DirectionType];

/** One schema version: how to reach it from the one before, and how to go back. */
export interface Migration<Schema> {
  up(schema: Schema): Promise<void>;
  down(schema: Schema): Promise<void>;
}

export interface SchemaVersion<Schema> {
  name: string;
  /** "base", the state before the first step, has none. */
  step?: Migration<Schema>;
}

interface Way {
  direction: DirectionType;
  version: string;
}

interface MigrationPlan extends Way {
  startMigration: boolean;
}

/**
 * Keeps major and minor apart in one number as long as minors stay below 1000: v_2_10 gives 2010
 * and v_2_9 gives 2009, but v_1_1000 would equal v_2_0.
 */
const MINOR_STEP = 1000;

/** Orders versions: "v_2_10" comes after "v_2_9". Names without a number, such as "base", come first. */
export function getNum(version: string): number {
  const [, major = "", minor = ""] = version.split("_");
  const number = Number.parseInt(major, 10);
  // A missing or unreadable minor counts as 0, so "v_2" ranks with v_2_0. For "base" the major is
  // empty, which gives -1.
  return Number.isNaN(number) ? -1 : number * MINOR_STEP + (Number.parseInt(minor, 10) || 0);
}

/** Makes the ordered list of schema versions out of the steps. */
export class CreateConfiguration<Schema> {
  constructor(private readonly steps: Record<string, Migration<Schema>>) {}

  async run(): Promise<BasicResponse<SchemaVersion<Schema>[]>> {
    planLog.info("Start create the migration configuration file");
    const versions = Object.entries(this.steps)
      .map(([name, step]) => ({ name, step }))
      .sort((a, b) => getNum(a.name) - getNum(b.name));
    // "base" is put in front after sorting, so every real step has an index of at least 1.
    return ok("Create configuration array done sucsessfully", [{ name: "base" }, ...versions]);
  }
}

/** Plans the way from the stored version to the one that the configuration asks for. */
export class CheckSettings {
  private readonly direction: string;
  private readonly version: string;
  private readonly current: string;

  constructor(direction: string, version: string, current: string) {
    // Settings match in any case, but the names in the list are compared as they are and so have
    // to be lower case.
    this.direction = direction.toLowerCase();
    this.version = version.toLowerCase();
    this.current = current.toLowerCase();
  }

  async run(versions: readonly SchemaVersion<never>[]): Promise<BasicResponse<MigrationPlan>> {
    const way = this.choose(versions.map(({ name }) => name));
    return ok("Check done succsesfully", { ...way, startMigration: this.needsRun(way) });
  }

  private choose(names: string[]): Way {
    const { direction, version, current } = this;
    const isVersion = names.includes(version);
    if (!isVersion && version !== "last") planLog.error(`This version does not exist [${version}]`);
    // The list must not be empty and must be in order, since its last entry counts as the newest.
    const newest = names.at(-1) as string;

    if (isDirection(direction)) {
      if (isVersion) return { direction, version };
      // Downwards the fallback is the third entry, the second real step: with base, v_1_0, v_1_1
      // it is v_1_1. This needs a list of at least three.
      return { direction, version: direction === "up" ? newest : (names[2] as string) };
    }
    planLog.error(`This direction does not exist [${direction}]`);
    if (isVersion) {
      // Equal numbers give "up", which `needsRun` then turns into no run if the names match as
      // well.
      const towards = getNum(current) > getNum(version) ? "down" : "up";
      planLog.warn(` Will be used DIRECTION: [${towards}]`);
      return { direction: towards, version };
    }
    // Nothing newer is known, so the stored version becomes its own target and `needsRun` finds
    // nothing to do.
    if (getNum(current) >= getNum(newest)) return { direction: "up", version: current };
    planLog.warn(`Will be used DIRECTION: [up], VERSION: [${newest}]`);
    return { direction: "up", version: newest };
  }

  private needsRun({ direction, version }: Way): boolean {
    // Positive when the target is newer. From v_2_10 to v_2_0 it is 2000 - 2010 = -10, which fits
    // "down" and is refused for "up".
    const distance = getNum(version) - getNum(this.current);
    if (direction === "up" ? distance < 0 : distance > 0) {
      planLog.error("Not correct direction or version. Pleas check settings and restart system");
      return false;
    }
    if (version !== this.current) return true;
    planLog.info(`Current version DB: [${version}]. No migration needed`);
    return false;
  }
}

/** Runs the steps between two versions, one after another. What a failed run has done stays done. */
export class MigrationsClass<Schema> {
  constructor(private readonly versions: readonly SchemaVersion<Schema>[]) {}

  async run(
    current: string,
    target: string,
    direction: DirectionType,
    schema: Schema,
  ): Promise<BasicResponse<undefined>> {
    const result = await attempt(async () => {
      // The whole way is worked out before the first step, so an unknown version changes nothing
      // in the schema.
      for (const { name, step } of this.between(current, target, direction)) {
        // Each step is awaited because the next builds on its result; a rejection leaves the loop,
        // and the caller gets it as a result.
        await step?.[direction](schema);
        runLog.info(`[RUN] Done migration to version: [${name}] direction: [${direction}]`);
      }
      return ok("Migrations done ");
    });
    if (!isOk(result))
      runLog.error(
        `[RUN] An error occurred while run migrations. ERROR: [${result.message}::${result.status}]`,
      );
    return result;
  }

  /** Upwards the target's own step runs, downwards it doesn't. */
  private between(current: string, target: string, direction: DirectionType): SchemaVersion<Schema>[] {
    const [from, to] = [current, target].map((wanted) =>
      this.versions.findIndex(({ name }) => name === wanted),
    ) as [number, number];
    // With base, v_1_0, v_1_1, v_2_0, v_2_9, going from v_1_1 (2) to v_2_9 (4) takes indexes 3 and
    // 4. The way back takes the same two, newest first, so that each step is undone before the one
    // it was built on.
    const steps =
      direction === "up"
        ? this.versions.slice(from + 1, to + 1)
        : this.versions.slice(to + 1, from + 1).reverse();
    // An index of -1 would pass through `slice` as a valid bound, hence the check. No steps at all
    // means equal versions or a direction that leads away from the target.
    if (from < 0 || to < 0 || steps.length === 0)
      throw failure("ERROR_INVALID_PARAMETER", `No way ${direction} from [${current}] to [${target}]`);
    return steps;
  }
}

function isDirection(text: string): text is DirectionType {
  return text === DirectionType.UP || text === DirectionType.DOWN;
}
