import { Op } from "sequelize";

/** People, cards and zones that operators remove are only marked: journals and reports still name them. */
export const RowState = { OFF: 0, ON: 1, REMOVED: 2 } as const;

/** The condition on a column of such states. */
export const notRemoved = { [Op.ne]: RowState.REMOVED };
