/*
 * Sets up a small make-believe company in a real server, so that pictures can be taken of pages
 * with plausible content. Starting gives a server and two simulated converters; filling then sends
 * doors, zones, departments, absence reasons, people and guest cards through the page's requests,
 * in the language asked for. Last month's passes go straight into the database file, and this
 * morning's come from badges at the simulated doors. Later steps rely on ids that earlier ones
 * have created, so filling works once, on an empty server, and stopping ends it all.
 */
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { Page } from "playwright-core";
import { type Site, startSite } from "../../simulator/index.ts";
import { EventType } from "../../src/core/vantel_event_info.ts";
import { openModels } from "../../src/models/database/open.ts";
import { passesOf, timeOfDay } from "../../test/support/passes.ts";
import { newDepartment, newPerson, newZone, send } from "../../test/support/places.ts";
import { TestServer } from "../../test/support/server.ts";

/**
 * Milliseconds. Adding it always leads to the next midnight, because the days are counted in UTC,
 * which has no summer time.
 */
const DAY = 86_400_000;

/** What people call their own things, which no language pack knows. */
export const sites = {
  en: {
    converter: "Main building",
    places: ["Office", "Warehouse"],
    doors: ["Main entrance", "Warehouse gate", "Archive"],
    departments: ["Sales", "Logistics"],
    people: ["Anna Berg", "Carl Winter", "Emma Stone", "Frank Miller", "Grace Hill", "Henry Cole"],
    positions: ["Manager", "Driver"],
    newcomer: "Ida North",
    visitor: "Peter Lang",
    reasons: [
      ["Vacation", "V"],
      ["Sick leave", "S"],
    ],
  },
  ru: {
    converter: "Главный корпус",
    places: ["Офис", "Склад"],
    doors: ["Главный вход", "Ворота склада", "Архив"],
    departments: ["Продажи", "Логистика"],
    people: ["Анна Белова", "Борис Зимин", "Вера Котова", "Глеб Орлов", "Дарья Седова", "Егор Титов"],
    positions: ["Менеджер", "Водитель"],
    newcomer: "Жанна Лугова",
    visitor: "Пётр Ланской",
    reasons: [
      ["Отпуск", "О"],
      ["Больничный", "Б"],
    ],
  },
} as const;

export type Language = keyof typeof sites;
export type Names = (typeof sites)[Language];

/** The cards of the people, in their order, and two for guests. 1A2E3A, printed as 026,11834, is the one to be added. */
const cards = ["1A2E40", "1A2E41", "1A2E42", "1A2E43", "1A2E44", "1A2E45"] as const;
const guestCards = ["331092", "331093"];

interface Door {
  id: number;
  serial: string;
  status: string;
  converter: { id: number };
}

/** A running server with a small company at simulated doors, and a second converter that nobody has added yet. */
export class Company {
  private constructor(
    readonly server: TestServer,
    private readonly site: Site,
    private readonly newcomer: Site,
  ) {}

  /**
   * The newcomer announces itself, while the company's own converter doesn't: that one is added by
   * its port when the company is filled.
   */
  static async start(): Promise<Company> {
    const server = await TestServer.start({ env: { DEF_SERCH_INTEREVAL: "1000" } });
    const newcomer = await startSite({ serial: 47_102 });
    newcomer.announce();
    return new Company(server, await startSite({ serial: 47_101 }), newcomer);
  }

  async stop(): Promise<void> {
    await this.newcomer.stop();
    await this.site.stop();
    await this.server.remove();
  }

  /** What the serial numbers of both converters have in common. */
  readonly serials = "4710";

  /**
   * Doors come first, because zones take their ids, and departments come before the people who
   * refer to them.
   */
  async fill(page: Page, language: Language): Promise<void> {
    const names = sites[language];
    const doors = await this.addDoors(page, names.converter, names.doors);
    // Each zone gets one door: place 0 takes the first and place 1 the second. The third door
    // stays without a zone.
    for (const [place, name] of names.places.entries())
      await send(page, "POST", "/object", newZone(name, {}, doors.slice(place, place + 1)));
    for (const name of names.departments) await send(page, "POST", "/department", newDepartment(name));
    for (const [fullTitel, abbreviation] of names.reasons)
      await send(page, "POST", "/reason-lock", { fullTitel, abbreviation });
    for (const [place, fullName] of names.people.entries())
      await this.addPerson(page, language, place, fullName);
    for (const number of guestCards)
      await send(page, "POST", "/identifier/guest", { number, identifierTypeId: 1 });
    await this.addMonth(names.people.length);
    await this.letIn(doors);
  }

  private async addDoors(page: Page, name: string, doorNames: readonly string[]): Promise<number[]> {
    const line = { type: "TCP", address: "127.0.0.1", port: this.site.port };
    const { id } = await send<{ id: number }>(page, "POST", "/converter", { name, info: {}, line });
    const found = async () => {
      const doors = await send<Door[]>(page, "GET", "/controllers?draw=1&start=0&length=100");
      return doors.filter(({ converter }) => converter.id === id);
    };
    // The converter's controllers turn up only some time after it is added, so this asks until all
    // four have a serial number.
    await until(async () => (await found()).filter(({ serial }) => Number(serial) > 0).length === 4);
    // Three names for four controllers: the last one found is left as it is, not added.
    const added = (await found()).slice(0, doorNames.length);
    for (const [place, door] of added.entries())
      await send(page, "POST", `/converter/${id}/controller`, { ...door, name: doorNames[place] });
    await until(
      async () => (await found()).filter(({ status }) => status === "ONLINE").length === added.length,
    );
    // Asks once more, so that the ids are those of doors that are online now. Zones and badges
    // depend on their order.
    return (await found()).filter(({ status }) => status === "ONLINE").map((door) => door.id);
  }

  /**
   * The card is created first, since the person refers to it by id. Even places become position 0
   * in department 1, odd ones position 1 in department 2: place 3 in English is a driver in
   * Logistics.
   */
  private async addPerson(page: Page, language: Language, place: number, fullName: string): Promise<void> {
    const card = { number: cards[place], identifierTypeId: 1, active: true };
    const { id } = await send<{ id: number }>(page, "POST", "/identifier", card);
    const person = newPerson(fullName, {
      position: sites[language].positions[place % 2],
      identifiers: { exist: [{ id }], new: [] },
      selectedDepartments: [1 + (place % 2)],
      personalSettings: { accessType: "department" },
    });
    await send(page, "POST", "/worker", person);
  }

  /** What the doors would have told in the month before this one. */
  private async addMonth(people: number): Promise<void> {
    // Opens the file the running server uses, as past events can't come from doors that tell of
    // the present.
    const storage = join(this.server.dataDir, "db/database.sqlite");
    const models = await openModels({ dialect: "sqlite", storage });
    const today = new Date();
    const end = Date.UTC(today.getFullYear(), today.getMonth(), 1);
    // In January month -1 becomes December of the year before. The first day of this month is left
    // out.
    for (let day = Date.UTC(today.getFullYear(), today.getMonth() - 1, 1); day < end; day += DAY) {
      if ([0, 6].includes(new Date(day).getUTCDay())) continue;
      for (let employeeId = 1; employeeId <= people; employeeId++) {
        // Minutes from 0 to 22 that differ by person and day, yet come out the same on each run.
        // Day 20000 and employee 1 give 140011 % 23 = 10.
        const late = ((day / DAY) * 7 + employeeId * 11) % 23;
        for (const pass of passesOf(
          day + timeOfDay(`00:${late}`),
          "in 08:50, out 13:00, in 13:35, out 17:50",
        ))
          await models.AccessGateWayEvent.table.insert({
            number: 1,
            type: EventType.EVENT_KEY_FOUND_DOOR_UNLOCKED,
            employeeId,
            ...pass,
          });
      }
    }
    await models.connection.close();
  }

  /** This morning at the doors, once they know the cards. One has left again. */
  private async letIn(doors: number[]): Promise<void> {
    const [entrance, gate] = this.site.controllers;
    if (!entrance || !gate || doors.length < 2) throw new Error("The doors are missing");
    // Doors learn the cards after the people are saved, and a badge before that would be a
    // stranger's. Exactly six cards must be there.
    await until(async () => [entrance, gate].every((door) => door.cards().length === cards.length));
    // Places 0, 2 and 4 enter at the entrance, 1, 3 and 5 at the gate.
    for (const [place, card] of cards.entries()) (place % 2 ? gate : entrance).badge(card, "in");
    entrance.badge(cards[0], "out");
  }
}

/**
 * Asks at once and then every 100 ms. After a minute without success it throws; an error of the
 * question itself ends the waiting too.
 */
async function until(isSo: () => Promise<boolean>): Promise<void> {
  const end = Date.now() + 60_000;
  while (!(await isSo())) {
    if (Date.now() > end) throw new Error("The simulated site doesn't get ready");
    await delay(100);
  }
}
