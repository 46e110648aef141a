import type { Page } from "playwright-core";
import { noHours } from "./hours.ts";

const everyDay = (number: number, active = true) => ({ number, days: 127, from: 0, to: 86_340_000, active });

/** What is sent to add a zone, with periods of its own. */
export function newZone(name: string, info: object = {}, controllers: number[] = []) {
  return {
    info: {
      name,
      rate: "",
      comment: "",
      color: "rgb(69, 170, 242)",
      parentId: "0",
      isPeriodInheritance: false,
      ...info,
    },
    controllers: controllers.map((id) => ({ id })),
    timeZones: [1, 2, 3, 4, 5, 6, 7].map((number) => everyDay(number, number < 3)),
  };
}

const HOUR = 3_600_000;

export function newDepartment(name: string, info: object = {}) {
  return {
    name,
    comment: "",
    parentId: "0",
    isFlexitime: false,
    ...noHours,
    dayStartTime: 9 * HOUR,
    dayEndTime: 18 * HOUR,
    lunchStartTime: 13 * HOUR,
    lunchEndTime: 14 * HOUR,
    outOfOffice: HOUR / 2,
    personalSettings: { accessType: "allow", workZone: "yes", access: "ever" },
    ...info,
  };
}

export function newPerson(fullName: string, info: object = {}) {
  return {
    fullName,
    position: "Clerk",
    personalRate: "",
    isGuest: false,
    selectedDepartments: [],
    personalSettings: { accessType: "allow", workZone: "no", access: "never" },
    ...info,
  };
}

/** Sends what a page would send, with its session. */
export async function send<Data>(page: Page, method: string, path: string, data?: object): Promise<Data> {
  const reply = await page.request.fetch(path, { method, data });
  if (!reply.ok()) throw new Error(`${method} ${path}: ${await reply.text()}`);
  return (await reply.json()).data;
}
