import { Log } from "../../utils/logger.ts";

export const logger = new Log("VANTEL_PROTOCOL", process.env.VANTEL_PROTOCOL_LOG_LEVEL);
