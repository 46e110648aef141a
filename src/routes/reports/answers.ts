import { ReportFabricaClass, type ReportRequest } from "../../core/report/reportFabricaClass.ts";
import type { MessageKey } from "../../core/systemLogMessage.ts";
import { attempt, isOk } from "../../utils/response.ts";
import { type Answer, answerTo, because } from "../frame/route.ts";

/** The messages about one kind of report, by its result. */
export interface ReportKeys {
  OK: MessageKey;
  ERROR: MessageKey;
  ERROR_INVALID_PARAMETER: MessageKey;
  ERROR_NOT_FOUND: MessageKey;
  UNEXPTED_ERROR: MessageKey;
}

/** The report for the screen. */
export async function reportAnswer(request: ReportRequest, keys: ReportKeys): Promise<Answer> {
  const report = await attempt(async () => {
    const forms = await new ReportFabricaClass().initFlowFunc(request);
    return forms.toGeneralFormat();
  });
  if (isOk(report)) return { key: keys.OK, data: report.data };
  const details = because(report);
  return answerTo(report, {
    ERROR: [keys.ERROR, details],
    ERROR_INVALID_PARAMETER: [keys.ERROR_INVALID_PARAMETER, details],
    ERROR_NOT_FOUND: keys.ERROR_NOT_FOUND,
    UNEXPTED_ERROR: [keys.UNEXPTED_ERROR, details],
  });
}
