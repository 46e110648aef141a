import type { Step } from "./changes.ts";

/** No name has it. */
const MARK = "\u0001";

/** Older versions stored the blanks of a name as they were typed, and nobody finds several where the pages show one. */
export const v_2_9: Step = {
  async up(schema) {
    if (!(await schema.tables()).has("Employees")) return;
    const plain = `REPLACE(REPLACE("fullName", '\u00a0', ' '), '\t', ' ')`;
    const marked = `REPLACE(${plain}, ' ', ' ${MARK}')`;
    const single = `TRIM(REPLACE(REPLACE(${marked}, '${MARK} ', ''), '${MARK}', ''))`;
    await schema.fill("Employees", "fullName", single, `"fullName" <> ${single}`);
  },
  async down() {},
};
