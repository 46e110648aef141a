import { DEFAULT_MESSAGE, ShowMessage } from "./messages.ts";
import { CheckResponse, CreateUrl, type Reply } from "./requests.ts";
import { endSession } from "./session.ts";

/** Saves a file that the server sends, under the name that it gives it. Anything but a file is told as a failure. */
export async function download(url: string, defaultName: string): Promise<void> {
  const response = await fetch(CreateUrl(url)).catch(() => undefined);
  if (!response) return ShowMessage("error", DEFAULT_MESSAGE);
  const disposition = response.headers.get("content-disposition");
  if (response.ok && disposition) {
    save(await response.blob(), /filename="(.+?)"/.exec(disposition)?.[1] ?? defaultName);
    return;
  }
  if (response.status === 401) return endSession();
  const reply: Reply = await response.json().catch(() => ({}));
  CheckResponse(reply, response.status);
}

function save(content: Blob, name: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(content);
  link.download = name;
  link.click();
  URL.revokeObjectURL(link.href);
}
