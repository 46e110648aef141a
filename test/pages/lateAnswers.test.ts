/*
 * Drives pages in a browser while chosen answers of the server are delayed, lost or refused, and
 * checks what the page then shows or keeps. A test calls `open` first, which puts its page into
 * the shared `page` that `button` and `row` look at. Answers are held in three ways: by `holdBack`
 * on a pattern, by a reply function whose promise the test resolves, or by a route of the test's
 * own. The order of the steps is what is tested: a request goes out, somebody acts, the answer is
 * let go, and only then does the test look.
 */
import type { Page } from "playwright-core";
import { afterEach, expect, test } from "vitest";
import { answer, controllerRecord, converterRecord, tableOf } from "../support/deviceRecords.ts";
import { holdBack, Pages, root } from "../support/pages.ts";
import { newDepartment, newPerson, send } from "../support/places.ts";
import { setUp } from "../support/setUp.ts";

/* What people do while the server takes its time, on a radio link or a busy machine. */

let pages: Pages;
/**
 * Set anew by `open`. The helpers below read it when they are called, so they work only after
 * that.
 */
let page: Page;

setUp(async () => {
  pages = await Pages.start();
  return () => pages.stop();
});

afterEach(() => pages.closeAll());

/**
 * A reply is keyed by method and path. Its value is either the finished answer or a function that
 * is called for it, which is how tests vary or delay an answer.
 */
const open = async (path: string, replies: Record<string, unknown>) => {
  page = await pages.open(path, { login: root, replies });
};
/**
 * Without `exact`, Playwright would take a name that merely contains the text.
 */
const button = (name: string) => page.getByRole("button", { name, exact: true });
/**
 * `hasText` finds any part of the text, so rows of one test need names that don't contain one
 * another: "Door 1" isn't found in "Door 300".
 */
const row = (text: string) => page.locator("tbody tr:visible", { hasText: text });

/** Gives one reply after another, and the last one from then on. */
const inTurn = (...replies: unknown[]) => {
  // The array is used up by the calls: of three replies a, b and c, five calls get a, b, c, c, c.
  // The last one is never removed, so there is something to give however often the page asks.
  return () => (replies.length > 1 ? replies.shift() : replies[0]);
};

// Two editors of one door are open at once. The answer to the first must close that one alone and
// leave the focus in the second.
test("what is typed goes on into its field while another one of the door is being saved", async () => {
  const side = { entityId: null, title: "", isActiveTitle: true };
  const passPoint = { name: "Gate", state: false, inside: side, outside: side };
  const door = { controller: controllerRecord(1), entity: null, passPoint };
  await open("/passage-system.html", {
    "GET /passagePoints": tableOf([door]),
    "PUT /passagePoints/name": answer(null),
  });
  // Laid before Enter is pressed, or the answer could come before the second editor is open.
  const save = await holdBack(page, /\/passagePoints\/name$/);
  await page.locator(".j-edit-name").click();
  await page.keyboard.type("Main ");
  await page.keyboard.press("Enter");
  // It would be lost with the editor.
  await page.keyboard.type("old ");
  // "Main " went in behind "Gate", and Enter sent it. "old " was typed during the saving and must
  // not have been taken, as the field would otherwise end in "Main old ".
  expect(await page.locator(".j-editor-name").getByRole("textbox").inputValue()).toBe("GateMain ");
  await page.locator(".j-edit-outside").click();
  const title = page.locator(".j-editor-outside").getByRole("textbox");
  await title.fill("Str");
  await save();
  // The edit button is back once the editor of the name has gone, so the answer has been dealt
  // with by then.
  await page.locator(".j-edit-name").waitFor();
  // The keyboard types into whatever has the focus. "Str" becomes "Street" only if the field is
  // still the same one and still focused.
  await page.keyboard.type("eet");
  expect(await title.inputValue()).toBe("Street");
});

test("a setting that the server hasn't taken doesn't stay chosen", async () => {
  await open("/settings.html", { "PUT /system-settings": { code: 500, messageCode: "UNEXPTED_ERROR" } });
  const isOn = page.locator("[data-setting=auto_sync_identifiers]").getByLabel("On");
  // Waits for the stored setting to be shown, so that "Off" is chosen after it and not overwritten
  // by it.
  await expect.poll(() => isOn.isChecked()).toBe(true);
  await page.locator("[data-setting=auto_sync_identifiers]").getByLabel("Off").check();
  // The server answered with code 500, so the choice has to return to "On" by itself.
  await expect.poll(() => isOn.isChecked()).toBe(true);
});

test("the saved choice of a filter outlives a lost answer", async () => {
  const people = [{ id: 12, fullName: "Anna Berg", imgDist: null }];
  await open("/controller-events.html", {
    "GET /employees/all/short/department/all": answer(people),
  });
  // A cookie can be added only once there is a context, so the page is opened first and reads the
  // cookie at the reload. The 12 is the id of Anna Berg in the list above.
  await page.context().addCookies([{ name: "selectedEmployees", value: "12", url: pages.server.url }]);
  // Only the first request for the list fails. Later ones go on to the reply given at the opening,
  // so her name can appear only if the page asks again and still knows its choice.
  await page.route(/short\/department/, (route) => route.abort(), { times: 1 });
  await page.reload();
  await button("Show or hide the filter").click();
  await page.locator(".item", { hasText: "Anna Berg" }).waitFor();
});

test("a copy is followed to its end, whatever was answered before it began", async () => {
  const error = { message: "The disk is full" };
  const progress = inTurn(
    answer({ status: "DONE" }),
    answer({ status: "IN_PROGRESS" }),
    answer({ status: "ERROR", endTime: 1767083696123, error }),
  );
  let isFirst = true;
  // The promise below runs its function at once, so this placeholder is replaced before anybody
  // can call it.
  let answerFirst = () => {};
  const late = new Promise<void>((resolve) => {
    answerFirst = resolve;
  });
  await open("/settings-backup.html", {
    "GET /backup/progress": async () => {
      // The reply is taken before the waiting. The first request therefore keeps "DONE" although
      // it's answered after the second, which gets "IN_PROGRESS".
      const reply = progress();
      if (isFirst) {
        isFirst = false;
        await late;
      }
      return reply;
    },
    "POST /backup/forceStart": answer(null),
  });
  // The first request is still held, so the response awaited here belongs to a later one. The wait
  // is set up before the click, or a quick answer could be missed.
  const following = page.waitForResponse(/backup\/progress/);
  await button("Back up now").click();
  await following;
  // The old "DONE" arrives while the copy is running. If the page took it for the end, it would
  // stop asking and never get to the error.
  answerFirst();
  await page.getByRole("alert").filter({ hasText: "The disk is full" }).waitFor();
});

test("the limits of the journals can't be changed before they are here", async () => {
  let bring = () => {};
  const late = new Promise<void>((resolve) => {
    bring = resolve;
  });
  await open("/settings-dbmaint.html", {});
  // The frame of the page asks for them first.
  let times = 0;
  await page.route(/\/system-settings\?/, async (route) => {
    // The counter is 0 for the first request, which passes, and greater for the following ones,
    // which wait. `fallback` then hands them to the handlers laid earlier.
    if (times++) await late;
    await route.fallback();
  });
  // The route was laid after the opening, so the page has to load again to meet it.
  await page.reload();
  await page.locator(".j-journals[inert]").waitFor();
  bring();
  await page.locator(".j-journals:not([inert])").waitFor();
  // A number in the field shows that it was filled before it was opened to changes.
  expect(await page.locator("[name=rotation-pass-size]").inputValue()).toMatch(/^\d+$/);
});

test("the question about a new controller waits until nobody types elsewhere", async () => {
  const added = { id: 7, serial: "4682", type: "W-2T Net", offerMaintenance: true };
  await open("/device-management.html", {
    "GET /controllers": tableOf([controllerRecord(1), controllerRecord(300, { inSystem: false })]),
    "POST /converter/1/controller": answer(added),
  });
  await page.getByRole("radio", { name: "Controllers", exact: true }).check();
  const add = await holdBack(page, /\/converter\/1\/controller$/);
  await row("Door 300").getByRole("button", { name: "Add" }).click();
  // Opens a dialog with a text field while the adding of door 300 is still unanswered.
  await row("Door 1").getByRole("button", { name: "Delete" }).click();
  await page.keyboard.type("W-2T");
  await add();
  // The toast tells that the answer has arrived. From here on a second dialog could take the focus
  // away.
  await page.locator(".toast-message").waitFor();
  // Goes on where "W-2T" stopped. Had the new question opened, these letters would be missing from
  // the field.
  await page.keyboard.type(" Net");
  const dialog = page.getByRole("dialog");
  expect(await dialog.getByRole("textbox").inputValue()).toBe("W-2T Net");
  // With the first dialog closed, the waiting question may come. It's known by 4682, the serial of
  // the added controller.
  await page.keyboard.press("Escape");
  await dialog.getByText("s/n: 4682").waitFor();
});

test("a device to replace is asked for at the click, and not on top of the next dialog", async () => {
  await open("/device-management.html", {
    "GET /converters": answer(tableOf([converterRecord(1, { inSystem: false })])),
    "GET /converters/inSystem": answer([{ id: 3, name: "Old gate" }]),
  });
  // Laid after the page has loaded, so it catches the request that the click on "Replace" makes.
  const bring = await holdBack(page, /inSystem/);
  await button("Replace").click();
  await page.getByRole("dialog").getByText("Loading...").waitFor();
  await page.keyboard.press("Escape");
  await button("Add").first().click();
  // The list arrives for a dialog that was closed. It must neither open a second one nor put its
  // device into the one that is open now.
  await bring();
  expect(await page.getByRole("dialog").count()).toBe(1);
  expect(await page.getByText("Old gate").count()).toBe(0);
});

test("a status from before its start doesn't end a synchronisation", async () => {
  const controller = { id: 1, type: "W-2T Net", serial: "4681", state: "ACTIVE", name: "Gate" };
  const zone = { id: 1, name: "Plant", color: "", controllers: [controller] };
  const status = (status: string) =>
    answer([{ id: 1, status: "ONLINE", process: { syncIdentifiers: { status, map: [{ name: "write" }] } } }]);
  // One entry for each status request, in the order of asking. Calling `polls[n]` answers request
  // n, so `areAsked(n + 1)` has to come first.
  const polls: ((reply: unknown) => void)[] = [];
  const areAsked = (times: number) => expect.poll(() => polls.length).toBe(times);
  await open("/sync-indentifiers.html", {
    "GET /objects": answer({ 0: { 0: zone } }),
    "GET /controller/all/sync/status": () => new Promise((resolve) => polls.push(resolve)),
    "PUT /workersManagment/workers/sync": answer(null),
  });
  const start = button("Start synchronization");
  await areAsked(1);
  polls[0]?.(status("IDLE"));
  await areAsked(2);
  const started = page.waitForResponse(/workers\/sync/);
  await start.click();
  await started;
  // This request went out before the start, so its "IDLE" says nothing about the synchronisation
  // that has begun since.
  polls[1]?.(status("IDLE"));
  // A further request shows that the page has worked through the old answer, so the button can be
  // looked at now.
  await areAsked(3);
  expect(await start.getAttribute("aria-disabled")).toBe("true");
  polls[2]?.(status("DONE"));
  await areAsked(4);
  expect(await start.getAttribute("aria-disabled")).toBe(null);
});

test("people can be chosen once they are those that were asked for last", async () => {
  await open("/reports.html", { "GET /employees/allNotRemoved/short/department/0": answer([]) });
  const bringFirst = await holdBack(page, /employees\/allNotRemoved/);
  const bringAll = await holdBack(page, /employees\/all\//);
  // Both holds have to be there when the page asks for its people, hence the second loading.
  await page.reload();
  await button("Report").click();
  await button("Filter").click();
  const removed = page.getByRole("radiogroup", { name: "Show deleted employees" });
  await removed.getByLabel("Yes").check();
  // "Yes" has already asked for the list with the deleted employees. The one let go here is
  // outdated and must not open the field.
  await bringFirst();
  const people = page.locator(".j-employees.ts-wrapper");
  await expect.poll(() => people.getAttribute("class")).toContain("disabled");
  await bringAll();
  await expect.poll(() => people.getAttribute("class")).not.toContain("disabled");
});

/** Replies that wait until the test lets them go, in the order in which they were asked for. */
const held = () => {
  // Entries are only added, so `asked[0]` stays the first request. `isAsked` has to be awaited
  // before an entry is called, because `?.` would silently skip one that isn't there yet.
  const asked: ((reply: unknown) => void)[] = [];
  const reply = () => new Promise((resolve) => asked.push(resolve));
  const isAsked = (times: number) => expect.poll(() => asked.length).toBeGreaterThanOrEqual(times);
  return { asked, reply, isAsked };
};

test("a login link that was deleted doesn't come back with a late answer", async () => {
  const link = (id: number, name: string) => ({ id, name, urlLink: "k3", redirectPage: "/index.html" });
  const lists = held();
  await open("/system-users.html", {
    "GET /users": tableOf([{ id: 2, name: { login: "a.berg", fullName: "" }, email: "", role: "security" }]),
    "GET /user/2": answer({ id: 2, login: "a.berg", role: "security" }),
    "GET /links/2": lists.reply,
    "DELETE /user/link/1": answer(null),
    "DELETE /user/link/2": answer(null),
  });
  await row("a.berg").getByRole("button", { name: "Edit" }).click();
  await lists.isAsked(1);
  lists.asked[0]?.(answer({ data: [link(1, "Wall"), link(2, "Gate"), link(3, "Desk")] }));
  await row("Wall").getByRole("button", { name: "Delete" }).click();
  await lists.isAsked(2);
  await row("Gate").getByRole("button", { name: "Delete" }).click();
  await lists.isAsked(3);
  // The third request is answered before the second. Its list is the newest, with only "Desk"
  // left.
  lists.asked[2]?.(answer({ data: [link(3, "Desk")] }));
  await row("Gate").waitFor({ state: "detached" });
  const late = page.waitForResponse(/links\/2/);
  // The second list was asked for before "Gate" was deleted and still has it. Coming last, it must
  // not replace the newer one.
  lists.asked[1]?.(answer({ data: [link(2, "Gate"), link(3, "Desk")] }));
  await (await late).finished();
  await button("Create a link").click();
  // `count` looks once and doesn't wait, so the late answer has to be in before it.
  expect(await row("Gate").count()).toBe(0);
});

test("whoever has just come can be chosen, also when the list from before comes last", async () => {
  const card = { id: 1, number: "0A1B2C", active: 1, employeeFullName: "", avatar: null };
  // The ids follow the place in the list, so Anna Berg is 1 in both lists and Ben Cole is 2 in the
  // longer one.
  const people = (...names: string[]) =>
    answer(names.map((fullName, place) => ({ id: place + 1, fullName })));
  const lists = held();
  await open("/guests-management.html", {
    "GET /identifiers/filter/guests": tableOf([card]),
    "GET /employees/employeesActive/short/department/0": lists.reply,
  });
  await page.locator(".j-give-employee-identifier-btn").click();
  await lists.isAsked(1);
  await button("Close").click();
  // Opening the dialog again asks for the people again, while the first request is still waiting.
  await page.locator(".j-give-employee-identifier-btn").click();
  await lists.isAsked(2);
  const newer = page.waitForResponse(/employeesActive/);
  lists.asked[1]?.(people("Anna Berg", "Ben Cole"));
  await (await newer).finished();
  const older = page.waitForResponse(/employeesActive/);
  // The older list lacks Ben Cole. If it won over the newer one, there would be no option to find
  // below.
  lists.asked[0]?.(people("Anna Berg"));
  await (await older).finished();
  await page.getByRole("dialog").getByRole("combobox").fill("Ben");
  await page.getByRole("option", { name: "Ben Cole" }).waitFor();
});

test.each([
  ["departments", "/department", newDepartment, "article", "Delete"],
  ["employees", "/worker", newPerson, "tbody tr", "Delete the employee"],
])(
  "of the %s the next one stays under the pointer while one goes",
  async (list, route, record, entry, name) => {
    await open(`/${list}.html`, {});
    // The records are made through the open page, which shows them only after the reload. Inside
    // this loop `name` is that of a record and hides the button's name from the table.
    for (const name of ["Anna", "Ben", "Carl"]) await send(page, "POST", route, record(name));
    await page.reload();
    const bin = (text: string) => page.locator(entry, { hasText: text }).getByRole("button", { name });
    const remove = await holdBack(page, /\/(department|worker)\/\d+$/);
    await bin("Anna").click();
    await bin("Ben").hover();
    // Measured with the pointer on the button and Anna's entry still there, so it's the place that
    // has to be kept.
    const place = await bin("Ben").boundingBox();
    await remove();
    await bin("Anna").waitFor({ state: "detached" });
    expect(await bin("Ben").boundingBox()).toEqual(place);
    // The gap may close only when the pointer has left. Then Ben's button moves, which the last
    // check waits for.
    await page.mouse.move(0, 0);
    await expect.poll(() => bin("Ben").boundingBox()).not.toEqual(place);
  },
);

test("a department is asked for its members once the answer before is here", async () => {
  const department = (id: number, name: string) => ({ id, name, parentId: 0 });
  const members = held();
  await open("/departments.html", {
    "GET /departments": answer({ 0: [department(1, "Sales"), department(2, "Old"), department(3, "Older")] }),
    "GET /employees/allNotRemoved/short/department/1": members.reply,
    "DELETE /department/2": answer(null),
    "DELETE /department/3": answer(null),
  });
  const people = (fullName: string) => answer([{ id: 1, fullName, imgDist: null }]);
  const remove = async (name: string) => {
    // The heading is compared exactly, because "Old" is also found in "Older".
    const card = page.locator("article", { has: page.getByRole("heading", { name, exact: true }) });
    const reload = page.waitForResponse(/\/departments\?/);
    await card.getByRole("button", { name: "Delete" }).click();
    await (await reload).finished();
  };
  await button("Sales").click();
  await members.isAsked(1);
  members.asked[0]?.(people("Anna Berg"));
  await page.getByText("Anna Berg").waitFor();
  await remove("Old");
  // The reload after the first deletion asks for the members again. This request stays open while
  // the second department is deleted.
  await members.isAsked(2);
  await remove("Older");
  // Gives the page another turn, in which a third request could go out if it didn't wait for the
  // second.
  await page.evaluate("new Promise((resolve) => setTimeout(resolve))");
  expect(members.asked.length).toBe(2);
  // Only this answer brings the third request, whose list with Ben Cole is the one to be shown in
  // the end.
  members.asked[1]?.(people("Anna Berg"));
  await members.isAsked(3);
  members.asked[2]?.(people("Ben Cole"));
  await page.getByText("Ben Cole").waitFor();
});
