import { createRouter } from "./router.ts";

export const router = createRouter();
