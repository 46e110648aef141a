import type {} from "passport";
import type { Core } from "../core/registry.ts";

declare global {
  namespace Express {
    interface User {
      id: number;
      login: string;
      role: string | null;
      lang: string | null;
    }

    interface Request {
      /** The long-lived services. */
      core: Core;
    }
  }
}
