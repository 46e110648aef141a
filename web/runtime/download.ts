import { ShowMessage } from "./messages.ts";
import { CheckResponse, CreateUrl } from "./requests.ts";
import { endSession } from "./session.ts";

/** Saves a file that the server sends, under the name that it gives it. Anything but a file is told as a failure. */
export async function download(url: string, defaultName: string): Promise<void> {
  try {
    const response = await fetch(CreateUrl(url));
    const disposition = response.headers.get("content-disposition");
    if (response.ok && disposition)
      save(await response.blob(), /filename="(.+?)"/.exec(disposition)?.[1] ?? defaultName);
    else if (response.status === 401) endSession();
    else CheckResponse(await response.json(), response.status);
  } catch {
    // The connection was lost, perhaps in the middle of the file.
    ShowMessage("error");
  }
}

function save(content: Blob, name: string): void {
  const link = document.createElement("a");
  link.href = URL.createObjectURL(content);
  link.download = name;
  link.click();
  URL.revokeObjectURL(link.href);
}
