/*
 * Holds the steps that bring the pages into the states which the guide shows. Each entry drives
 * the real interface and resolves to the part to photograph; the photograph itself is left to the
 * caller. Buttons are found by the texts of the language file and records by the names of the
 * company, so that the same steps can serve another language. Some steps truly change the system,
 * such as the fire mode, a synchronization or a backup, while the forms are filled in and left
 * unsaved.
 */
import type { Locator, Page } from "playwright-core";
import type texts from "../../lang/en.json";
import type { Company, Names } from "./site.ts";

/** What the pictures are taken of. */
interface Scene {
  /**
   * Needs a base URL, since the steps open pages by their paths alone.
   */
  page: Page;
  company: Company;
  /** What stands on the pages. */
  texts: typeof texts;
  names: Names;
}

/** The lists of devices and events need it, in Russian more than in English. */
const WIDE = { width: 1400, height: 1000 };

/**
 * Resolves once the page stands as the picture needs it, because nothing waits after that.
 */
type Picture = (scene: Scene) => Promise<Locator>;

/** The pictures by their names in the guide. Each brings a page into the state to show, and gives the part to show. */
export const pictures: Record<string, Picture> = {
  async converters({ page, company, texts }) {
    await page.setViewportSize(WIDE);
    await page.goto("/device-management.html");
    const list = page.locator(".j-converters-list");
    // On the machine of a developer other simulators may run.
    const found = page.waitForResponse((reply) => reply.url().includes(company.serials));
    await list.locator("[type=search]").fill(company.serials);
    await found;
    // The reply comes before the table is drawn anew. This waits until no row without the serials
    // is left.
    await list.locator("tbody tr", { hasNotText: company.serials }).first().waitFor({ state: "detached" });
    await mark(list.locator("tbody").getByRole("button", named(texts.add)));
    return list.locator("table");
  },

  async controllers({ page, texts }) {
    await page.setViewportSize(WIDE);
    await page.goto("/device-management.html");
    await page.locator(".j-btn-eye").first().click();
    const list = page.locator(".j-controllers-list");
    await mark(list.getByRole("button", named(texts.add)).first());
    return list.locator("table");
  },

  async zone({ page, texts, names }) {
    await page.goto("/entity.html");
    await page.getByRole("button", named(texts.objects.add)).click();
    await page.locator("[name=object-name]").fill(names.doors[2]);
    await page.getByRole("button", named(texts.next)).click();
    const editor = page.locator(".j-add-object-box");
    // One door is ticked so that the picture shows a choice; the zone isn't saved.
    await editor.locator("tbody [type=checkbox]").first().check();
    return editor;
  },

  async access({ page, texts, names }) {
    await page.goto("/departments.html");
    await page.getByRole("button", named(texts.departments.add)).click();
    await page.locator("[name=department-name]").fill(names.departments[0]);
    // Three clicks lead from the name to the fourth step, where the access is set.
    for (let step = 0; step < 3; step++) await page.getByRole("button", named(texts.next)).click();
    const editor = page.locator(".j-add-department-box");
    await editor.getByText(texts.employee.entity, { exact: true }).click();
    await editor.locator("[name=object-list]").selectOption({ label: names.places[0] });
    // The same text can also stand in parts of the editor that are hidden, so the visible one is
    // picked.
    await editor.getByText(texts.employee.ever, { exact: true }).locator("visible=true").click();
    return editor;
  },

  async card({ page, names }) {
    await page.goto("/employees.html");
    await page.locator(".j-open-add-box").click();
    await page.locator("[name=full-name]").fill(names.newcomer);
    await page.locator("[name=position]").fill(names.positions[0]);
    await page.locator(".j-departments-list label", { hasText: names.departments[0] }).click();
    await page.locator(".j-add-card").click();
    const dialog = page.locator("dialog[open]");
    await dialog.getByRole("textbox").first().fill("026,11834");
    await dialog.locator("[name=active-card]").check();
    return dialog;
  },

  async synchronization({ page, texts }) {
    await page.goto("/sync-indentifiers.html");
    await page.locator(".j-sync-start").click();
    const door = page.locator(".j-sync-zones .card").first();
    // The entry in the history shows that the run was noted, and the enabled button that another
    // could start. Without both waits the picture could show a run halfway.
    await door.getByText(texts.syncPage.syncHistory.mode.MANUAL).waitFor();
    await page.locator(".j-sync-start:enabled").waitFor();
    return door;
  },

  async events({ page }) {
    await page.setViewportSize(WIDE);
    await page.goto("/controller-events.html");
    return page.locator("main .card").last();
  },

  async guests({ page }) {
    await page.goto("/guests-management.html");
    await mark(page.locator(".j-give-guest-identifier-btn").first());
    return page.locator(".j-list table");
  },

  async lending({ page, names }) {
    await page.goto("/guests-management.html");
    await page.locator(".j-give-guest-identifier-btn").first().click();
    const dialog = page.locator("dialog[open]");
    await dialog.getByRole("radio").last().check();
    await dialog.locator("[name=full-name-guest]").fill(names.visitor);
    // This list isn't a native select, so selectOption wouldn't work: it is opened and its option
    // clicked.
    await dialog.locator(".ts-control").locator("visible=true").click();
    await dialog.getByRole("option", { name: names.departments[0] }).click();
    await type(dialog.locator("[name=valid-to]"), dateIn(0, "18:00"));
    return dialog;
  },

  async leave({ page, texts, names }) {
    await page.goto("/employees.html");
    await page.locator(".j-btn-edit").first().click();
    await page.getByRole("button", named(texts.employee.absenceTime.table.viewAbsenceTimeBtn)).click();
    await page.getByRole("button", named(texts.employee.absenceTime.table.addAbsenceTimeBtn)).click();
    const dialog = page.locator("dialog[open]");
    await dialog.locator("[name=cause]").selectOption({ label: names.reasons[0][0] });
    // From the start of the third day from now to the end of the sixteenth, which makes 14 full
    // days.
    await type(dialog.locator("[name=valid-from]"), dateIn(3, "00:00"));
    await type(dialog.locator("[name=valid-to]"), dateIn(16, "23:59"));
    await dialog.locator("[name=active]").check();
    await dialog.locator("[name=is-include-report]").check();
    return dialog;
  },

  async fire({ page, texts }) {
    await page.goto("/index.html");
    // Has to be registered before the click, because Playwright dismisses a dialog that nobody
    // listens for, and the fire mode would stay off.
    page.once("dialog", (question) => question.accept());
    await page.locator("#j-btn-fire").click();
    await page.getByText(texts.frame.fireMode).locator("visible=true").waitFor();
    // Takes the pointer off the button, so that it isn't shown as hovered.
    await page.mouse.move(0, 0);
    await mark(page.locator("#j-btn-fire"));
    // It hangs below the frame, and would be cut off.
    await page.locator(".fire-bar").evaluate(({ style }) => {
      style.position = "static";
    });
    return page.locator(".frame-top");
  },

  async locations({ page, texts }) {
    await page.setViewportSize(WIDE);
    await page.goto("/employees.html");
    const list = page.locator("#employees-table");
    // The list can be there before the whereabouts are, so this waits for the first person who has
    // left a zone.
    await list.getByText(texts.employee.leftZone).first().waitFor();
    return list;
  },

  async timesheet({ page, texts }) {
    await page.goto("/reports.html");
    await page.locator(".j-last-month").click();
    await page.locator("[data-action-type=get-reports]").click();
    const report = page.locator(".j-report-result-box");
    await report.getByText(texts.reports.listOfSheets.stricly, { exact: true }).first().click();
    return report;
  },

  async backup({ page }) {
    await page.goto("/settings-backup.html");
    await page.locator(".j-start-backup").click();
    const list = page.locator(".backup-files");
    // The list doesn't have to renew itself: it is refreshed twice a second until a backup appears
    // as a link. A link that is there already ends the loop at once.
    while (!(await list.getByRole("link").count())) {
      await list.locator(".j-refresh").click();
      await page.waitForTimeout(500);
    }
    await page.mouse.move(0, 0);
    return list;
  },
};

/**
 * Without "exact", Playwright also accepts names that merely contain the text, in any case of
 * letters, and could match several buttons.
 */
function named(name: string) {
  return { name, exact: true };
}

/** Draws a ring around what is to be clicked. */
async function mark(place: Locator): Promise<void> {
  // Runs in the page. An outline takes up no room, unlike a border, so nothing moves in the
  // picture.
  await place.evaluate(({ style }) => {
    style.outline = "3px solid #e8590c";
    style.outlineOffset = "3px";
  });
}

/** Types into a field with a calendar, which closes again. */
async function type(field: Locator, text: string): Promise<void> {
  await field.fill(text);
  // Leaving the field closes the calendar, which would otherwise cover part of the dialog.
  await field.press("Tab");
}

function dateIn(days: number, time: string): string {
  const date = new Date();
  // Days beyond the end of the month roll over: 30 January plus 3 gives 2 February. The British
  // format then writes it as 02/02 and the year, with the time behind it.
  date.setDate(date.getDate() + days);
  return `${date.toLocaleDateString("en-GB")} ${time}`;
}
