import type { Connection } from "./database/connection.ts";
import { User } from "./user.ts";
import { UsersAuthLinks } from "./usersAuthLinks.ts";
import { Version } from "./version.ts";

/** Every table of the system by its model's name, in the order in which default rows are inserted. */
export const modelClasses = {
  User,
  UsersAuthLinks,
  Version,
};

type ModelClasses = typeof modelClasses;

/** Through it every service reaches the tables, and every model the others. It is filled when the database opens. */
export type Models = {
  readonly [Name in keyof ModelClasses]: InstanceType<ModelClasses[Name]>;
} & { readonly connection: Connection };
