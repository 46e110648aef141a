import { type BasicResponse, failure, ok } from "../utils/response.ts";
import { RouteMatcher } from "../utils/routeMatcher.ts";
import { type RoleRule, roleRoutesRulesList } from "./systemUser/roleRoutesRulesList.ts";

/** Knows what each role may call. */
export class RouteListClass {
  private readonly matchers = new Map<string, RouteMatcher<RoleRule>>();

  init(): void {
    for (const [role, rules] of roleRoutesRulesList) {
      const matcher = new RouteMatcher<RoleRule>();
      for (const rule of rules) matcher.add(rule.method, rule.path, rule);
      this.matchers.set(role, matcher);
    }
  }

  /** Anything but OK refuses the request. The path comes as it was sent, without its query. */
  checkAccess(role: string | null, method: string, path: string): BasicResponse<undefined> {
    if (!role || !method || !path) return failure("ERROR_INVALID_DATA", "Some arguments is null");
    const route = path.replace(/\/$/, "");
    const matcher = this.matchers.get(role);
    if (!matcher) return failure("ERROR_INVALID_DATA", `Role:[${role}] doenst found in system.`);
    const rule = matcher.find(method, route);
    if (!rule)
      return failure("ERROR_INVALID_DATA", `Route:[${route}], Role:[${role}] doenst found in system.`);
    const request = `Route:[${route}], Methods:[${method}], Role:[${role}]`;
    return rule.accept
      ? ok(`${request} access granded.`)
      : failure("ERROR_ACCESS_DENIED", `${request} access denied.`);
  }
}

/** The service that the request pipeline asks who may do what. */
export class SystemUserClass {
  readonly routeList = new RouteListClass();

  init(): BasicResponse<undefined> {
    this.routeList.init();
    return ok("Init system user done successfully");
  }
}
