import { join } from "node:path";
import type { Request } from "express";
import { ReportFabricaClass, type ReportRequest } from "../../core/report/reportFabricaClass.ts";
import { ReportLanguage } from "../../core/report/reportLanguage.ts";
import type { MessageKey } from "../../core/systemLogMessage.ts";
import { models } from "../../models/index.ts";
import { attempt, type BasicResponse, failure, isOk, ok } from "../../utils/response.ts";
import { runtimeDir } from "../../utils/runtimeDir.ts";
import { Turns } from "../../utils/turns.ts";
import { download } from "../frame/download.ts";
import { type Answer, answerTo, because } from "../frame/route.ts";

/** The messages about one kind of report, by its result. */
interface ReportKeys {
  OK: MessageKey;
  ERROR: MessageKey;
  ERROR_INVALID_PARAMETER: MessageKey;
  ERROR_NOT_FOUND: MessageKey;
  UNEXPTED_ERROR: MessageKey;
}

const reports = new ReportFabricaClass(models);

/** Answers a request that can't be read. */
export function refusal(key: MessageKey, text = "Incoming data is invalid"): Answer {
  return { key, details: because(failure("ERROR_INVALID_PARAMETER", text)) };
}

/** The report for the screen. */
export async function reportAnswer(request: ReportRequest, keys: ReportKeys): Promise<Answer> {
  const report = await attempt(async () => {
    const forms = await reports.initFlowFunc(request);
    return forms.toGeneralFormat();
  });
  return resultAnswer(report, keys);
}

export function resultAnswer(result: BasicResponse, keys: ReportKeys): Answer {
  if (isOk(result)) return { key: keys.OK, data: result.data };
  const details = because(result);
  return answerTo(result, {
    ERROR: [keys.ERROR, details],
    ERROR_INVALID_PARAMETER: [keys.ERROR_INVALID_PARAMETER, details],
    ERROR_NOT_FOUND: keys.ERROR_NOT_FOUND,
    UNEXPTED_ERROR: [keys.UNEXPTED_ERROR, details],
  });
}

/** Several at once would share the memory, and the time between two looks at the doors. */
const workbooks = new Turns();

/**
 * The report as a file to keep, in the language of the user. Every download is written to the journal. Workbooks are made one
 * after another, and one whose browser has gone isn't finished.
 */
export async function workbookAnswer(
  { user, lang, res }: Request,
  request: ReportRequest,
  keys: { OK: MessageKey; failed: MessageKey },
): Promise<Answer> {
  const gone = new AbortController();
  if (res?.closed) gone.abort();
  else res?.once("close", () => gone.abort());
  const write = async () => {
    gone.signal.throwIfAborted();
    const forms = await reports.initFlowFunc(request);
    return ok("Workbook is ready", await forms.toExcel(new ReportLanguage(lang, user?.lang), gone.signal));
  };
  const written = await attempt(() => workbooks.take("workbook", write));
  if (!isOk(written)) return { key: keys.failed, details: because(written), journal: !gone.signal.aborted };
  return { key: keys.OK, journal: true, reply: download(join(runtimeDir(), written.data)) };
}
