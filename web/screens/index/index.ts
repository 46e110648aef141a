import "./index.css";
import { pause } from "../../runtime/connection.ts";
import { find } from "../../runtime/dom.ts";
import { fetchFile } from "../../runtime/files.ts";
import { isAdministrator } from "../../runtime/menu.ts";
import { askUntilOk } from "../../runtime/polls.ts";
import { compareClocks } from "./clocks.ts";
import { startInfo } from "./systemInfo.ts";

const STATUS_MS = 5000;
const LIMIT_MS = 10_000;

document.addEventListener("lang-ready", () => {
  void showAddress();
  void keepStatus();
  if (!isAdministrator()) return;
  void startInfo().then(compareClocks);
});

/** Where other computers reach these pages. */
async function showAddress(): Promise<void> {
  const { protocol, ip, port } = await askUntilOk<Record<"protocol" | "ip" | "port", string>>("link");
  const link = document.createElement("a");
  link.href = `${protocol}://${ip}:${port}`;
  link.textContent = `${protocol}://${ip}:${port}`;
  find(".j-program-link").replaceChildren(link);
}

/** A frame that loads by itself shows the browser's own page when the server doesn't answer, and Firefox tells nobody. */
async function keepStatus(): Promise<void> {
  const frame = find<HTMLIFrameElement>("#monitor-iframe");
  for (;;) {
    frame.srcdoc = await fetchFile("/status", LIMIT_MS);
    await pause(STATUS_MS);
  }
}
