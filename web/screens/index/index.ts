import "./index.css";
import { find } from "../../runtime/dom.ts";
import { isAdministrator } from "../../runtime/menu.ts";
import { QueryAjax } from "../../runtime/requests.ts";
import { startInfo } from "./systemInfo.ts";

document.addEventListener("lang-ready", () => {
  void showAddress();
  if (isAdministrator()) startInfo();
});

/** Where other computers reach these pages. */
async function showAddress(): Promise<void> {
  const { ok, reply } = await QueryAjax<Record<"protocol" | "ip" | "port", string>>({
    url: "link",
    method: "GET",
  });
  if (!ok || !reply.data) return;
  const { protocol, ip, port } = reply.data;
  const link = document.createElement("a");
  link.href = `${protocol}://${ip}:${port}`;
  link.textContent = `${protocol}://${ip}:${port}`;
  find(".j-program-link").replaceChildren(link);
}
