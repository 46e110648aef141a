import type { UserRole } from "./userRole.ts";

/** The key of an entry finds its label in the `nav` section of the language packs. */
type Menu = Record<string, MenuEntry>;

/** A link, or else a group of pages. */
export interface MenuEntry {
  /** Markup of the pages' icon font. */
  icon: string;
  href?: string;
  newWindow?: true;
  /** The addresses of pages by the keys of their labels. */
  sub?: Partial<Record<Page, string>>;
}

const pages = {
  systemMonitoring: "/index.html",
  fotoverification: "/fotoverification.html",
  controllerEvents: "/controller-events.html",
  passages: "/passages.html",
  deviceManagement: "/device-management.html",
  entity: "/entity.html",
  passageSystem: "/passage-system.html",
  departments: "/departments.html",
  employees: "/employees.html",
  identifiersManagement: "/identifiers-management.html",
  guestsManagement: "/guests-management.html",
  reports: "/reports.html",
  accessMap: "/access-map.html",
  syncIndentifiers: "/sync-indentifiers.html",
  settingsSystem: "/settings.html",
  settingsBackup: "/settings-backup.html",
  settingsDbMaint: "/settings-dbmaint.html",
  exportAndImport: "/export-and-import.html",
  systemLog: "/system-log.html",
} as const;

type Page = keyof typeof pages;

/** An entry in the bar itself. */
function link(page: Page, icon: string): Menu {
  return { [page]: { icon: markup(icon), href: pages[page] } };
}

function group(name: string, icon: string, sub: Page[]): Menu {
  return { [name]: { icon: markup(icon), sub: Object.fromEntries(sub.map((page) => [page, pages[page]])) } };
}

function markup(icon: string): string {
  return `<i class="fe fe-${icon}"></i>`;
}

const help: Menu = { help: { icon: markup("file-text"), href: "/docs/Docs_Nuvel.pdf", newWindow: true } };

/** A role without a menu doesn't compile. */
const menus: Record<UserRole, Menu[]> = {
  accountant: [
    link("reports", "calendar"),
    group("management", "file", [
      "departments",
      "employees",
      "identifiersManagement",
      "guestsManagement",
      "accessMap",
    ]),
    link("exportAndImport", "save"),
  ],
  security: [
    link("fotoverification", "instagram"),
    link("controllerEvents", "shield"),
    link("guestsManagement", "users"),
  ],
  administrator: [
    group("monitoring", "home", ["systemMonitoring", "fotoverification", "controllerEvents", "passages"]),
    link("deviceManagement", "file"),
    group("management", "file", [
      "entity",
      "passageSystem",
      "departments",
      "employees",
      "identifiersManagement",
      "guestsManagement",
      "reports",
      "accessMap",
      "syncIndentifiers",
    ]),
    group("settings", "file", ["settingsSystem", "settingsBackup", "settingsDbMaint"]),
    link("exportAndImport", "save"),
    link("systemLog", "calendar"),
  ],
  accountantReports: [link("reports", "calendar")],
  hrManager: [link("employees", "users"), link("syncIndentifiers", "refresh-cw")],
  headOfDepartments: [link("fotoverification", "instagram"), link("employees", "users")],
};

export interface RoleMenu {
  name: string;
  menu: Menu;
}

/** What the header of the pages shows to each role. What a role may do is decided elsewhere. */
export const defaultGroupsList: ReadonlyMap<unknown, RoleMenu> = new Map(
  Object.entries(menus).map(([name, entries]) => [name, { name, menu: Object.assign({}, ...entries, help) }]),
);
