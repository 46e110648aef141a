import { bigint, boolean } from "../models/database/columns.ts";
import { addsColumns, inOrder, type Step } from "./changes.ts";

/**
 * Older versions forgot a fire in which the server restarted: doors that had locked by then weren't told of any more, and
 * nobody could end their evacuation. They must not open now.
 */
const endsForgottenFires: Step = {
  async up(schema) {
    if ((await schema.tables()).has("Evacuations")) await schema.fill("Evacuations", "isOver", true);
  },
  async down() {},
};

export const v_2_7 = inOrder(
  endsForgottenFires,
  addsColumns("AccessGateWayEvents", {
    instant: bigint(),
    hasGoneOn: boolean({ required: true, default: false }),
  }),
);
