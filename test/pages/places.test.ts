/*
 * Works through the editors of departments and zones step by step and compares what the page shows
 * with what it sends and what the server then holds. The set-up fills one site for the whole file,
 * and the tests refer to its records by ids that follow from the order in which they were made.
 * Tests that save also change that site for those after them, so neither order may be altered
 * lightly. Late, failing and prepared answers are produced by routes in the browser, and the last
 * group takes pictures of every step.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { afterEach, describe, expect, test } from "vitest";
import { storeDevices } from "../support/devices.ts";
import { holdBack, Pages, root } from "../support/pages.ts";
import { newDepartment, newPerson, newZone, send } from "../support/places.ts";
import { setUp } from "../support/setUp.ts";

/* Who belongs where: the departments and the access zones, on a site with four controllers. */

const DEPARTMENTS = "/departments.html";
const ZONES = "/entity.html";

/**
 * Just the fields that the tests read. There is one entry in the parameters for each zone, and the
 * mask has a bit for each period of its schedule.
 */
interface Department {
  id: number;
  accessTypeSource: string;
  parameters: { entityId: number; accessTypeSource: string; isWorkZone: string; activePeriodMask: number }[];
}

let pages: Pages;
let page: Page;

setUp(async () => {
  pages = await Pages.start();
  // The server is stopped while the controllers are written straight into its database file, and
  // finds them there when it starts again.
  await pages.server.stop();
  const storage = join(pages.server.dataDir, "db/database.sqlite");
  await storeDevices({ dialect: "sqlite", storage }, pages.site);
  await pages.server.start();
  // A page for the set-up alone, which hides the shared one of the same name and is closed at the
  // end.
  const page = await pages.open(DEPARTMENTS, { login: root });
  await send(page, "POST", "/object", newZone("Office", { comment: "Second floor" }, [1]));
  // Parent 1 is Office, which has to be made before this.
  await send(page, "POST", "/object", newZone("Archive", { parentId: "1", isPeriodInheritance: true }));
  // The numbers are padded to two digits, so that "Person 01" isn't found in "Person 10" and the
  // order by name is that of the numbers.
  for (let place = 1; place <= 12; place++)
    await send(page, "POST", "/worker", newPerson(`Person ${String(place).padStart(2, "0")}`));
  // 5 is 1 + 4, so the first and the third period are allowed and the second isn't.
  const scheduled = { id: "1", workZone: "no", access: "schedule", activePeriod: "5" };
  const departments = [
    newDepartment("Administration", { comment: "Second floor" }),
    newDepartment("Accounting", {
      parentId: "1",
      forAssigneeEmp: [1, 2, 3],
      personalSettings: { accessType: "entity", objectsSettings: [scheduled] },
    }),
    newDepartment("Payroll", { parentId: "2", dayStartTime: 22 * 3_600_000 }),
  ];
  // One after another, because the parents are given as ids: Accounting goes below 1 and Payroll
  // below 2.
  for (const department of departments) await send(page, "POST", "/department", department);
  await page.context().close();
  return () => pages.stop();
}, 120_000);

afterEach(() => pages.closeAll());

/**
 * Sets the shared page, on which the buttons, messages, keys and steps below depend.
 */
const open = async (path: string) => {
  page = await pages.open(path, { login: root });
};
const button = (name: string) => page.getByRole("button", { name, exact: true });
/** A button on the card of one record. */
const onCard = (page: Page, record: string, name: string) =>
  page
    .locator(".card-header", { has: page.getByRole("button", { name: record, exact: true }) })
    .getByRole("button", { name });
const toast = (text: string) => page.locator(".toast-message", { hasText: text }).waitFor();
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
/**
 * The steps of an editor are radio buttons, numbered from 1, so a test can go straight to any of
 * them by checking it.
 */
const step = (place: number) => page.locator(`[name=nav][value="${place}"]`);
const departmentOf = (id: number) => send<Department>(page, "GET", `/department/${id}`);

test("a zone and a department that may enter it on schedule are made without a mouse", async () => {
  await open(ZONES);
  await button("Add a zone").focus();
  await press("Enter");
  await page.locator("[name=object-name]:focus").waitFor();
  await page.keyboard.type("Hall");
  // Enter would go on to the controllers, so they have to be there first. They belong to a step
  // that isn't shown yet, hence attached and not visible.
  await page.locator("[name=checked-controller]").first().waitFor({ state: "attached" });
  await press("Enter");
  await page.locator("[name=checked-controller]:focus").waitFor();
  // Space ticks the focused controller, and the two Enters lead through the last step to the
  // saving.
  await press("Space", "Enter", "Enter");
  await toast("Zone added");
  await page.getByRole("heading", { name: "Hall" }).waitFor();
  // After the saving the focus is back on the button that adds a zone, so Enter alone opens the
  // next editor, and its name is empty.
  await press("Enter");
  expect(await page.locator("[name=object-name]:focus").inputValue()).toBe("");

  await page.goto(DEPARTMENTS);
  await page.getByRole("heading", { name: "Payroll" }).waitFor();
  await button("Add a department").focus();
  await press("Enter");
  await page.keyboard.type("Sales");
  await press("Enter", "Enter", "Enter");
  await press("ArrowDown", "Tab");
  await page.getByRole("listbox").getByRole("option", { name: "Hall" }).waitFor();
  await page.keyboard.type("Hall");
  await press("Tab", "Tab", "ArrowDown", "ArrowDown", "Enter");
  await toast("Department added");
  // The set-up made three departments, so this one gets the id 4 as long as no test before it adds
  // another.
  const { accessTypeSource, parameters } = await departmentOf(4);
  // Three zones give three rules. The chosen one has 127, which is all seven periods, and the
  // other two stay forbidden without a mask.
  expect([
    accessTypeSource,
    ...parameters.map((rule) => [rule.accessTypeSource, rule.activePeriodMask]),
  ]).toEqual(["entity", ["schedule", 127], ["never", null], ["never", null]]);
  await press("Enter");
  expect(await page.locator("[name=department-name]:focus").inputValue()).toBe("");
});

describe("a department", () => {
  test("can't be saved before its rules have come, and keeps them", async () => {
    await open(DEPARTMENTS);
    let isBroken = true;
    // Fails the request for the zones while the flag is set, and lets it through to the server
    // afterwards, so "Try again" can succeed on the same page.
    await page.route(/\/objects\?/, (route) =>
      isBroken ? route.fulfill({ status: 500, json: { code: 500 } }) : route.fallback(),
    );
    const saved: string[] = [];
    page.on("request", (request) => request.method() === "PUT" && saved.push(request.url()));
    const before = await departmentOf(2);
    await onCard(page, "Accounting", "Edit").click();
    await step(4).check();
    await button("Save").click();
    await page.getByText("The access settings could not be loaded").waitFor();
    // Pressing "Save" without the rules must send nothing, or the department would lose those it
    // has.
    expect(saved).toEqual([]);

    isBroken = false;
    await button("Try again").click();
    await page.getByRole("listbox").selectOption({ label: "Office" });
    const periods = page.locator(".j-period [name=active]");
    // The mask 5 shows as the first and third period on and the second off.
    expect(await Promise.all([0, 1, 2].map((place) => periods.nth(place).isChecked()))).toEqual([
      true,
      false,
      true,
    ]);
    await button("Save").click();
    await toast("Department saved");
    const { accessTypeSource, parameters } = await departmentOf(2);
    expect(accessTypeSource).toBe(before.accessTypeSource);
    // Each zone that had a rule before must still have it, on schedule and with the mask 5. Their
    // order doesn't matter.
    expect(parameters).toEqual(
      expect.arrayContaining(
        before.parameters.map(({ entityId }) =>
          expect.objectContaining({ entityId, accessTypeSource: "schedule", activePeriodMask: 5 }),
        ),
      ),
    );
  });

  test("gets its members one after another with Enter, and only they change", async () => {
    await open(DEPARTMENTS);
    await onCard(page, "Accounting", "Edit").click();
    await step(2).check();
    const list = (box: string) => page.locator(`[data-type-box=${box}]`);
    await list("free").getByRole("button", { name: "Person 04" }).focus();
    // The arrow goes from 04 to 05. The first Enter moves 05 over and the focus on to 06, the
    // second moves 06, and the focus ends on 07.
    await press("ArrowDown", "Enter", "Enter");
    expect(await page.locator(".member:focus").innerText()).toContain("Person 07");
    // Sends 05 back. Another person slips under the pointer at the first click, and the second
    // click must not move that one too.
    await list("selected").getByRole("button", { name: "Person 05" }).dblclick();
    await list("selected").getByRole("button", { name: "Person 01" }).click();
    await expect
      .poll(() => list("selected").locator(".member").allInnerTexts())
      .toEqual(["Person 02", "Person 03", "Person 06"]);
    const [request] = await Promise.all([
      page.waitForRequest((request) => request.method() === "PUT"),
      step(4)
        .check()
        .then(() => button("Save").click()),
    ]);
    // Only the difference from the stored members is sent: 6 has come and 1 has gone, while 5 went
    // there and back and appears in neither list.
    expect(request.postDataJSON()).toMatchObject({ forAssigneeEmp: [6], forUnassignee: [1] });
    await toast("Department saved");
  });

  test("goes on to the next step with Enter in a time, and keeps all that was typed without a network", async () => {
    await open(DEPARTMENTS);
    await onCard(page, "Administration", "Add a sub-department").click();
    await page.getByLabel("Name").fill("Stock");
    // All that the editor has asked for is here, so that nothing but the saving fails.
    await step(2).check();
    await page.getByText("Without a department").first().waitFor();
    await page.locator("[name=object-list] option", { hasText: "Office" }).waitFor({ state: "attached" });
    await step(3).check();
    // No such hour exists, so Enter must show the message instead of going on to the next step.
    await page.getByLabel("Start of work").fill("25:00");
    await press("Enter");
    await page.getByText("A time such as 08:30").waitFor();
    await page.getByLabel("Start of work").fill("7:30");
    await press("Enter");
    // The first attempt fails without a network. The second is made from the same editor, so
    // whatever it saves must have been kept there.
    await page.context().setOffline(true);
    await button("Save").click();
    await toast("The server does not answer");
    await page.context().setOffline(false);
    await button("Save").click();
    await toast("Department added");
    await onCard(page, "Stock", "Edit").click();
    expect(await page.getByLabel("Parent department").inputValue()).toBe("1");
    await step(3).check();
    // The time was typed as 7:30 and comes back with two digits for the hour.
    expect(await page.getByLabel("Start of work").inputValue()).toBe("07:30");
  });

  test("is the one that was asked for last", async () => {
    await open(DEPARTMENTS);
    // Holds back the answer for Administration, so that it arrives after the one for Payroll,
    // which was asked for later. The late answer must not replace the name in the editor.
    const answerFirst = await holdBack(page, /\/department\/1\?/);
    await onCard(page, "Administration", "Edit").click();
    await onCard(page, "Payroll", "Edit").click();
    const name = page.getByLabel("Name");
    await expect.poll(() => name.inputValue()).toBe("Payroll");
    await answerFirst();
    expect(await name.inputValue()).toBe("Payroll");
    await step(2).check();
    await page.getByText("Without a department").first().waitFor();
    expect(await page.locator("[data-type-box=selected] .j-employees-count").innerText()).toBe("0");
  });
});

test("the members of four departments are asked for at a time", async () => {
  await open(DEPARTMENTS);
  const answer = (data: unknown) => ({ json: { code: 200, data } });
  const departments = Array.from({ length: 30 }, (_, place) => ({
    id: place + 1,
    name: `${place}`,
    parentId: 0,
  }));
  // The page gets its departments grouped under the parent's id, so all thirty stand under 0.
  await page.route(/\/departments\?/, (route) => route.fulfill(answer({ 0: { ...departments } })));
  let waiting = 0;
  let most = 0;
  await page.route(/\/short\/department\//, async (route) => {
    // Notes the highest number of requests that were open at once. The short wait below makes them
    // overlap, as answers given at once might never meet.
    most = Math.max(most, ++waiting);
    await new Promise((resolve) => setTimeout(resolve, 20));
    waiting--;
    await route.fulfill(answer([{ fullName: "Anna Berg" }]));
  });
  await page.reload();
  await page.getByRole("heading", { name: "29" }).waitFor();
  await button("Expand all").click();
  await expect.poll(() => page.getByText("Anna Berg").count()).toBe(30);
  // Exactly four: more would flood the server, and fewer would mean that the page doesn't use what
  // it may.
  expect(most).toBe(4);
});

describe("a zone", () => {
  test("can be typed before the other zones and the controllers have come", async () => {
    await open(ZONES);
    const letZonesGo = await holdBack(page, /\/objects\?/);
    const letControllersGo = await holdBack(page, /\/controllers\/free\?/);
    // Both requests are caught only because the page loads again after the routes are set.
    await page.reload();
    await button("Add a zone").click();
    await page.keyboard.type("Cellar");
    await letZonesGo();
    await page.getByLabel("Parent zone").selectOption({ label: "Office" });
    await step(2).check();
    await page.getByText("Loading...").waitFor();
    await letControllersGo();
    await page.locator("[name=checked-controller]").first().check();
    // The name was typed before either list came, and must have outlived the arrival of both.
    expect(await page.getByLabel("Name").inputValue()).toBe("Cellar");
  });

  test("that couldn't be opened leaves nothing behind", async () => {
    await open(ZONES);
    // Only the first request for the settings of a zone fails, so whatever is opened later isn't
    // disturbed.
    await page.route(/\/params\?/, (route) => route.fulfill({ status: 500, json: { code: 500 } }), {
      times: 1,
    });
    await onCard(page, "Archive", "Edit").click();
    await toast("The server can't be reached, or has refused the request");
    expect(await button("Add a zone").isVisible()).toBe(true);
    await button("Add a zone").click();
    await page.getByLabel("Name").fill("Garage");
    // The pattern ends at "/object", so a request that still carried the id of Archive wouldn't
    // match, and the wait would time out.
    const [request] = await Promise.all([
      page.waitForRequest(/\/object$/),
      step(3)
        .check()
        .then(() => button("Save").click()),
    ]);
    expect(request.method()).toBe("POST");
    await page.getByRole("heading", { name: "Garage" }).waitFor();
  });

  test("is closed outside the first hours that it gets, as long as nobody has set others", async () => {
    await open(ZONES);
    await button("Add a zone").click();
    await page.getByLabel("Name").fill("Lab");
    await step(3).check();
    // Switching the third period off and on counts as setting it by hand, but sets no hours, so
    // the seventh is still on afterwards.
    await page.getByLabel("3: On/Off").uncheck();
    await page.getByLabel("3: On/Off").check();
    expect(await page.getByLabel("7: On/Off").isChecked()).toBe(true);
    await page.getByLabel("1: From").fill("08:00");
    await page.getByLabel("1: To").fill("18:00");
    const [request] = await Promise.all([page.waitForRequest(/\/object$/), button("Save").click()]);
    const { timeZones } = request.postDataJSON();
    // 8 and 18 hours in milliseconds, and 127 for all seven days.
    expect(timeZones[0]).toEqual({ number: 1, days: 127, from: 28_800_000, to: 64_800_000, active: true });
    const active = timeZones.filter((period: { active: boolean }) => period.active);
    // The first period got its hours and the third was touched by hand. The others were never
    // touched and go off, since they would keep the zone open outside the hours of the first.
    expect(active.map(({ number }: { number: number }) => number)).toEqual([1, 3]);
  });

  test.each([
    ["Office", "-Archive"],
    ["-", "Office"],
  ])("keeps the hours that it got below %s when it's put below %s", async (former, parent) => {
    await open(ZONES);
    await button("Add a zone").click();
    await page.keyboard.type("Attic");
    await page.getByLabel("Parent zone").selectOption({ label: former });
    await step(3).check();
    // A zone at the top has no parent to inherit from, so the box is there only in the first case.
    if (former !== "-") await page.getByLabel("Inherit from the parent").uncheck();
    await page.getByLabel("1: From").click();
    await page.keyboard.type("08:00");
    await step(1).check();
    await page.getByLabel("Parent zone").selectOption({ label: parent });
    await step(3).check();
    // A new parent must not turn inheritance on once hours were typed, or 08:00 would be lost
    // without a word.
    expect(await page.getByLabel("Inherit from the parent").isChecked()).toBe(false);
    expect(await page.getByLabel("1: From").inputValue()).toBe("08:00");
  });

  test("has hours of its own, or those of its parent, and a rate that can be paid", async () => {
    await open(ZONES);
    await onCard(page, "Office", "Edit").click();
    const parent = page.getByLabel("Parent zone");
    await parent.waitFor();
    const offered = await parent.locator("option").allTextContents();
    // Neither the zone itself nor one below it may become its parent, as that would close a ring.
    expect(offered).not.toContain("Office");
    expect(offered).not.toContain("-Archive");
    // One hundredth above the limit. The same field then takes a space between the thousands and a
    // decimal comma, and "1 234,50" is sent as "1,234.50".
    await page.getByLabel("Hourly rate").fill("1000000000,01");
    await press("Enter");
    await toast("The rate of a zone cannot exceed 1,000,000,000 per hour");
    await page.getByLabel("Hourly rate").fill("1 234,50");
    await step(3).check();
    expect(await page.getByLabel("Inherit from the parent").isVisible()).toBe(false);
    await page.getByLabel("2: On/Off").uncheck();
    await page.getByLabel("1: Sun").uncheck();
    await page.getByLabel("1: From").fill("08:00");
    const [request] = await Promise.all([page.waitForRequest(/\/object\/1$/), button("Save").click()]);
    const { info, controllers, timeZones } = request.postDataJSON();
    expect(info).toMatchObject({ rate: "1,234.50", parentId: "0", isPeriodInheritance: false });
    expect(controllers).toEqual([{ id: 1 }]);
    // Without Sunday 127 becomes 63, so that day is worth 64. The end of 86,340,000 ms is 23:59,
    // and a period that is off is sent with no days.
    expect(timeZones.slice(0, 2)).toEqual([
      { number: 1, days: 63, from: 28_800_000, to: 86_340_000, active: true },
      { number: 2, days: 0, from: 0, to: 86_340_000, active: false },
    ]);
    await toast("Zone saved");
    await onCard(page, "Archive", "Edit").click();
    await step(3).check();
    // Saving the hours of Office leaves Archive inheriting, as it was set up.
    await expect.poll(() => page.getByLabel("Inherit from the parent").isChecked()).toBe(true);
  });
});

test.each([
  ["/sync-indentifiers.html", ".sync-zone"],
  ["/passage-system.html", ".zone-dot"],
  ["/employees.html", ".zone-name"],
])("the colour of a zone brings no other style into %s", async (path, shown) => {
  // Has to match the colour in the answers to the letter, as replaceAll changes nothing otherwise.
  const colour = "rgb(69, 170, 242)";
  const places = [{ employeeId: 1, direction: "INSIDE", entityName: "Office", entityColor: colour, time: 1 }];
  await open(path);
  await page.route(/\/(objects|passagePoints|accessGateway\/map)\?/, async (route) => {
    const isMap = route.request().url().includes("/map");
    // The map gets the prepared place, and the other answers come from the server. In either, the
    // colour is then followed by a second declaration, which would take effect if the page wrote
    // the text into a style as it stands.
    const text = isMap ? JSON.stringify({ code: 200, data: places }) : await (await route.fetch()).text();
    await route.fulfill({ json: JSON.parse(text.replaceAll(colour, `${colour}; position: fixed`)) });
  });
  await page.reload();
  const style = await page.locator(`${shown}[style*="--"]`).first().getAttribute("style");
  expect(style).not.toContain("position");
});

describe("looks right:", () => {
  const visit = { login: root };

  test("the departments", async () => {
    await pages.shoot("departments", DEPARTMENTS, visit, async (page) => {
      await page.getByRole("heading", { name: "Payroll" }).waitFor();
      await page.getByRole("button", { name: "Expand all" }).click();
      // The members are fetched after the unfolding, so the picture waits for one of them.
      await page.getByText("Person 02").waitFor();
    });
  }, 120_000);

  test.each([1, 2, 3, 4])(
    "step %i of a department",
    async (place) => {
      await pages.shoot(`department-${place}`, DEPARTMENTS, visit, async (page) => {
        await onCard(page, "Accounting", "Edit").click();
        // Written out because the helper for steps uses the shared page, while the picture is
        // taken of the page that is handed in here.
        await page.locator(`[name=nav][value="${place}"]`).check();
        // Steps 2 and 4 need something more before the picture: the people must have come, and a
        // zone must be chosen for its rule to show.
        if (place === 2) await page.getByText("Person 05").waitFor();
        if (place === 4) await page.getByRole("listbox").selectOption({ label: "Office" });
      });
    },
    120_000,
  );

  test("the zones", async () => {
    await pages.shoot("zones", ZONES, visit, async (page) => {
      await page.getByRole("heading", { name: "Archive" }).waitFor();
      await page.getByRole("button", { name: "Expand all" }).click();
    });
  }, 120_000);

  test.each([1, 2, 3])(
    "step %i of a zone",
    async (place) => {
      await pages.shoot(`zone-${place}`, ZONES, visit, async (page) => {
        await onCard(page, "Office", "Edit").click();
        await page.locator(`[name=nav][value="${place}"]`).check();
      });
    },
    120_000,
  );
});
