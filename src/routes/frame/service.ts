import type { Request } from "express";
import type { Core } from "../../core/registry.ts";

/** One of the long-lived services. The first requests can come before the start-up has made it. */
export function serviceOf<Name extends keyof Core>({ core }: Request, name: Name): NonNullable<Core[Name]> {
  const service = core[name];
  if (!service) throw new Error(`The service ${name} hasn't started`);
  return service;
}
