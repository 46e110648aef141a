import type { Step } from "./changes.ts";
import { v_1_0 } from "./v_1_0.ts";
import { v_1_1 } from "./v_1_1.ts";
import { v_1_2 } from "./v_1_2.ts";
import { v_1_3 } from "./v_1_3.ts";
import { v_1_4 } from "./v_1_4.ts";
import { v_1_5 } from "./v_1_5.ts";
import { v_1_6 } from "./v_1_6.ts";
import { v_1_7 } from "./v_1_7.ts";
import { v_1_8 } from "./v_1_8.ts";
import { v_1_9 } from "./v_1_9.ts";
import { v_2_0 } from "./v_2_0.ts";
import { v_2_1 } from "./v_2_1.ts";
import { v_2_2 } from "./v_2_2.ts";
import { v_2_3 } from "./v_2_3.ts";
import { v_2_4 } from "./v_2_4.ts";
import { v_2_5 } from "./v_2_5.ts";
import { v_2_6 } from "./v_2_6.ts";
import { v_2_7 } from "./v_2_7.ts";
import { v_2_8 } from "./v_2_8.ts";
import { v_2_9 } from "./v_2_9.ts";

/**
 * Every step by the schema version that it leads to. A released step never changes, for sites have taken it already: a new
 * column needs a new step.
 */
export const migrations: Record<string, Step> = {
  v_1_0,
  v_1_1,
  v_1_2,
  v_1_3,
  v_1_4,
  v_1_5,
  v_1_6,
  v_1_7,
  v_1_8,
  v_1_9,
  v_2_0,
  v_2_1,
  v_2_2,
  v_2_3,
  v_2_4,
  v_2_5,
  v_2_6,
  v_2_7,
  v_2_8,
  v_2_9,
};
