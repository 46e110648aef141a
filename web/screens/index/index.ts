import "./index.css";
import { pause } from "../../runtime/connection.ts";
import { find } from "../../runtime/dom.ts";
import { isAdministrator } from "../../runtime/menu.ts";
import { askUntilOk } from "../../runtime/polls.ts";
import { compareClocks } from "./clocks.ts";
import { startInfo } from "./systemInfo.ts";

document.addEventListener("lang-ready", () => {
  void showAddress();
  keepStatus();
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

/** The status loads itself anew, but not out of the browser's own page for a server that doesn't answer. */
function keepStatus(): void {
  const frame = find<HTMLIFrameElement>("#monitor-iframe");
  const look = async () => {
    const isThere = frame.contentDocument !== null;
    frame.style.visibility = isThere ? "" : "hidden";
    if (isThere) return;
    await pause(1000);
    frame.src = "/status";
  };
  frame.addEventListener("load", look);
  // It may have failed before this script was there.
  void look();
}
