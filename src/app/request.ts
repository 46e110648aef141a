import type {} from "express-session";
import type {} from "passport";
import type { LanguagePacks } from "../core/LanguageClass.ts";
import type { Core } from "../core/registry.ts";
import type { UserRecord } from "../models/user.ts";

declare global {
  namespace Express {
    interface User extends UserRecord {}

    interface Request {
      /** The long-lived services. */
      core: Core;
      /** The address that the journal names. */
      from: string | null;
      /** The language packs by their code. */
      lang: LanguagePacks;
    }
  }
}
