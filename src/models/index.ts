/*
 * Chooses the database engine from the environment and opens it into the shared models object.
 * Callers import that object early and must await init before they use a table, as openModels
 * receives this same object to fill. For SQLite the folder is prepared first, and a folder that
 * can't be made ends the process.
 */
import { chmodSync, existsSync, mkdirSync } from "node:fs";
import { dirname, join, resolve, sep } from "node:path";
import { Log, Loglevel } from "../utils/logger.ts";
import { type BasicResponse, ok } from "../utils/response.ts";
import { runtimeDir } from "../utils/runtimeDir.ts";
import type { Engine } from "./database/connection.ts";
import { openModels } from "./database/open.ts";
import type { Models } from "./registry.ts";

const log = new Log("MODELS_INDEX", process.env.MODELS_LOG_LEVEL);

/**
 * An empty variable counts as unset here, as it does for the Postgres settings below.
 */
const DB_TYPE = process.env.DB_TYPE || "sqlite";
const { DB_HOST, DB_PORT, DB_NAME, DB_USER, DB_PASSWORD } = process.env;

const DEFAULT_POSTGRES_PORT = 5432;

/** The tables of the running system. Until `init` has opened the database it holds nothing else. */
export const models = { init } as Models & { readonly init: typeof init };

async function init(directory = join(runtimeDir(), "db")): Promise<BasicResponse<object>> {
  const engine = engineIn(resolve(directory));
  const storage = engine.dialect === "sqlite" ? `, storage: ${engine.storage}` : "";
  // This logger has its own level, so the engine is reported independently of MODELS_LOG_LEVEL.
  new Log("MODELS_INDEX", Loglevel.INFO).info(`db dialect: ${engine.dialect}${storage}`);
  // SQLite creates its file but not the folders above it.
  if (engine.dialect === "sqlite") prepareFolder(dirname(engine.storage));
  await openModels(engine, models, {
    direction: process.env.MIGRATION_DIRECTION || "up",
    version: process.env.MIGRATION_VERSION || "last",
  });
  return ok("Init done successfully", {});
}

/**
 * The name is compared in lower case, yet the error shows it as configured. A port that is empty,
 * not numeric or 0 becomes 5432.
 */
function engineIn(directory: string): Engine {
  const dialect = DB_TYPE.toLowerCase();
  if (dialect === "sqlite") return { dialect, storage: join(directory, "database.sqlite") };
  if (dialect === "postgres")
    return {
      dialect,
      host: DB_HOST || undefined,
      port: Number.parseInt(DB_PORT ?? "", 10) || DEFAULT_POSTGRES_PORT,
      database: DB_NAME || undefined,
      username: DB_USER || undefined,
      password: DB_PASSWORD || undefined,
    };
  throw new Error(
    `Unknown database dialect [${DB_TYPE}], supported: [sqlite, postgres]. Fix DB_TYPE in config.json`,
  );
}

/** Makes it if it isn't there, and keeps it to its owner: the files hold password hashes and everybody's cards. */
function prepareFolder(directory: string): void {
  // Asked before creation, because afterwards the folder exists in either case. The answer decides
  // about the permissions: a new folder is restricted, and an existing one only inside the data
  // directory. The separator in that test keeps /data2 from counting as inside /data.
  const stands = existsSync(directory);
  if (!stands) log.warn(`Ceate db dir [${directory}]`);
  try {
    createFolder(directory);
  } catch {
    log.error(
      `System startup stopped! If you want to use as a database directory  [${directory}], you need to restart the system with administrator privileges, or use non-system  directory`,
    );
    process.exit(1);
  }
  // A folder that stood outside of the data directory may have other uses.
  if (!stands || directory.startsWith(resolve(runtimeDir()) + sep)) protect(directory);
}

/**
 * Climbs to the nearest folder that exists and creates the rest on the way back. With only /data
 * present, /data/site/db makes site and then db.
 */
function createFolder(folder: string): void {
  if (existsSync(folder)) return;
  createFolder(dirname(folder));
  log.warn(`Create folder [${folder}]`);
  mkdirSync(folder);
}

function protect(folder: string): void {
  try {
    // A file system may refuse the change, which is logged and doesn't stop the start.
    chmodSync(folder, 0o700);
  } catch (error) {
    log.warn(`The database directory can't be protected: ${(error as Error).message}`);
  }
}
