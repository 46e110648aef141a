import type { MenuEntry, RoleMenu } from "../../src/core/roleMenus.ts";
import { type GrantedRoute, granted } from "../../src/core/systemUser/roleRoutesRulesList.ts";
import { askUntilAnswered } from "./polls.ts";

/** What the role of the user may open. */
let roleMenu: RoleMenu | undefined;

export function isAdministrator(): boolean {
  return roleMenu?.name === "administrator";
}

/** Whether the server would take a request of this user. A button that it always refuses isn't shown. */
export function mayCall(route: GrantedRoute): boolean {
  const roles: readonly string[] = granted[route];
  return roleMenu !== undefined && roles.includes(roleMenu.name);
}

export async function loadRoleMenu(): Promise<void> {
  roleMenu = await askUntilAnswered<RoleMenu>("user/menu");
}

/** Builds the menu out of clones of the two items in its template. */
export function buildMenu(box: Element): void {
  const prototypes = {
    group: take(box, "j-menu-btn-dropdown"),
    link: take(box, "j-menu-btn"),
  };
  for (const [key, entry] of Object.entries(roleMenu?.menu ?? {})) {
    const item = (entry.sub ? prototypes.group : prototypes.link).cloneNode(true) as Element;
    const heading = item.querySelector(".nav-link");
    if (heading) label(heading, key, entry.icon);
    if (!entry.sub) pointTo(heading as HTMLAnchorElement, entry);
    const sample = item.querySelector(".dropdown-item");
    const links = Object.entries(entry.sub ?? {}).map(([subKey, href]) => {
      const link = sample?.cloneNode() as HTMLAnchorElement;
      label(link, subKey);
      pointTo(link, { href });
      return link;
    });
    sample?.replaceWith(...links);
    box.firstElementChild?.append(item);
  }
  markCurrent(box);
}

function take(box: Element, name: string): Element {
  const prototype = box.querySelector(`.${name}`) ?? document.createElement("li");
  prototype.remove();
  prototype.classList.remove(name);
  return prototype;
}

/** The icon is markup of the server; the text is filled in with all others of the page. */
function label(element: Element, key: string, icon = ""): void {
  element.innerHTML = icon;
  element.append(`{{lang.nav.${key}}}`);
}

function pointTo(link: HTMLAnchorElement, { href = "#", newWindow }: Partial<MenuEntry>): void {
  link.href = href;
  if (newWindow) Object.assign(link, { target: "_blank", rel: "noopener" });
}

function markCurrent(box: Element): void {
  const here = pathOf(location.pathname);
  const current = [...box.querySelectorAll("a[href]")].find(
    (link) => pathOf(link.getAttribute("href") ?? "") === here,
  );
  current?.classList.add("active");
  current?.setAttribute("aria-current", "page");
  current?.closest(".nav-item")?.querySelector(".nav-link")?.classList.add("active");
}

function pathOf(address: string): string {
  return `/${address.split("/").at(-1)}`;
}
