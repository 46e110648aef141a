import { UserRole } from "./userRole.ts";

/** The key of an entry finds its label in the `nav` section of the language packs. */
type Menu = Record<string, MenuLink | MenuGroup>;

interface MenuLink {
  /** Markup of the page's icon font. */
  icon: string;
  href: string;
  newWindow?: true;
}

interface MenuGroup {
  icon: string;
  /** Pages by the keys of their labels. */
  sub: Record<string, string>;
}

function link(icon: string, href: string): MenuLink {
  return { icon: markup(icon), href };
}

function group(icon: string, sub: Record<string, string>): MenuGroup {
  return { icon: markup(icon), sub };
}

function markup(icon: string): string {
  return `<i class="fe fe-${icon}"></i>`;
}

const help: MenuLink = { ...link("file-text", "/docs/Docs_Nuvel.pdf"), newWindow: true };

const administratorMenu: Menu = {
  monitoring: group("home", {
    systemMonitoring: "/index.html",
    fotoverification: "/fotoverification.html",
    controllerEvents: "/controller-events.html",
    passages: "/passages.html",
  }),
  deviceManagement: link("file", "/device-management.html"),
  management: group("file", {
    entity: "/entity.html",
    passageSystem: "/passage-system.html",
    departments: "/departments.html",
    employees: "/employees.html",
    identifiersManagement: "/identifiers-management.html",
    guestsManagement: "/guests-management.html",
    reports: "/reports.html",
    accessMap: "/access-map.html",
    syncIndentifiers: "/sync-indentifiers.html",
  }),
  settings: group("file", {
    settingsSystem: "/settings.html",
    settingsBackup: "/settings-backup.html",
    settingsDbMaint: "/settings-dbmaint.html",
  }),
  exportAndImport: link("save", "/export-and-import.html"),
  systemLog: link("calendar", "/system-log.html"),
  help,
};

const accountantMenu: Menu = {
  reports: link("calendar", "/reports.html"),
  management: group("file", {
    departments: "/departments.html",
    employees: "/employees.html",
    identifiersManagement: "/identifiers-management.html",
    guestsManagement: "/guests-management.html",
    accessMap: "/access-map.html",
  }),
  exportAndImport: link("save", "/export-and-import.html"),
  help,
};

const securityMenu: Menu = {
  fotoverification: link("instagram", "/fotoverification.html"),
  controllerEvents: link("shield", "/controller-events.html"),
  guestsManagement: link("users", "/guests-management.html"),
  help,
};

const accountantReportsMenu: Menu = {
  reports: link("calendar", "/reports.html"),
  help,
};

const hrManagerMenu: Menu = {
  employees: link("users", "/employees.html"),
  syncIndentifiers: link("refresh-cw", "/sync-indentifiers.html"),
  help,
};

const headOfDepartmentsMenu: Menu = {
  fotoverification: link("instagram", "/fotoverification.html"),
  employees: link("users", "/employees.html"),
  help,
};

/** What the header of the pages shows to each role. What a role may do is decided elsewhere. */
export const defaultGroupsList: ReadonlyMap<unknown, { name: UserRole; menu: Menu }> = new Map(
  [
    { name: UserRole.ACCOUNTANT, menu: accountantMenu },
    { name: UserRole.SECURITY, menu: securityMenu },
    { name: UserRole.ADMIN, menu: administratorMenu },
    { name: UserRole.ACCOUNTANT_REPORTS, menu: accountantReportsMenu },
    { name: UserRole.HR_MANAGER, menu: hrManagerMenu },
    { name: UserRole.HEAD_OF_DEPARTMENTS, menu: headOfDepartmentsMenu },
  ].map((entry) => [entry.name, entry]),
);
