import { ShowMessage, showToast, UNTIL_CLOSED } from "./messages.ts";
import { QueryAjax, type Reply, type RequestParameters, type RequestResult } from "./requests.ts";

const UPLOAD_TIMEOUT_MS = 15_000;

type Upload = Pick<RequestParameters, "timeout" | "isUrgent" | "isQuiet">;

/** Sends files as a form, of which the server takes the first one. */
export function sendFiles<T>(
  url: string,
  files: ArrayLike<File>,
  options: Upload,
): Promise<RequestResult<T>> {
  const data = new FormData();
  for (const [place, file] of Array.from(files).entries()) data.append(String(place), file);
  data.append("file_upload", "1");
  return QueryAjax({ url, method: "POST", data, timeout: UPLOAD_TIMEOUT_MS, ...options });
}

/** The text of this code blames the system. Mostly it's the file, and the server says what is wrong with it. */
export function faultOfFile(reply: Reply | undefined): string | undefined {
  return reply?.messageCode === "UNEXPTED_ERROR" ? reply.message : undefined;
}

/** Sends files and tells what has come of it, also of a success. The message of an urgent upload stays until it is closed. */
export async function uploadFiles(
  url: string,
  files: ArrayLike<File> | null | undefined,
  options: Upload = {},
): Promise<boolean> {
  if (!files) return false;
  const { ok, reply } = await sendFiles(url, files, options);
  const fault = faultOfFile(reply);
  if (ok) ShowMessage("success", reply.messageCode, "ok", options);
  else if (fault) showToast("error", fault, UNTIL_CLOSED);
  return ok;
}
