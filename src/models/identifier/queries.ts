/*
 * Reads identifiers for pages, door events and other code, with every query here naming its
 * columns so that the PIN stays out. Most methods run inside attempt, which wraps the outcome in a
 * response, while the plain async helpers return bare values. The browser's list takes the longest
 * path: readOnParameter combines the permitted filter with search, fetches one page, and listed
 * then adds owner and type names. Search relies on findIdsByDisplayedNumber, because a number's
 * displayed form is computed in code and not stored.
 */
import { Op } from "sequelize";
import { IdentifierModeFlags } from "../../core/vantelTypes.ts";
import { attempt, type BasicResponse, failure, ok } from "../../utils/response.ts";
import { unhurried } from "../../utils/unhurried.ts";
import { allowedConditions, type RequestedCondition } from "../database/conditions.ts";
import { ExchangeableModel, errorFromModel, type Maybe, wrongIncomingData } from "../database/model.ts";
import { reduceModelResponse } from "../database/reduceModelResponse.ts";
import { notRemoved } from "../database/removal.ts";
import { isComplete, type PageQuery, type Where } from "../database/table.ts";
import { type Columns, columns, type IdentifierRow } from "./columns.ts";
import { displayedNumberSearch } from "./number.ts";

/** An identifier as everybody may see it. */
export type IdentifierRecord = Omit<IdentifierRow, "pinCode">;

/**
 * Enough to decide what to do with a number that is already stored, without loading the whole row.
 */
export type KnownNumber = Pick<IdentifierRow, "id" | "number" | "modeType" | "active">;

interface IdentifiersQuery extends PageQuery {
  where?: readonly RequestedCondition[];
}

/** A row of the browser's list. */
export type ListedIdentifier = Pick<
  IdentifierRow,
  "id" | "number" | "active" | "isGuest" | "validFrom" | "validTo" | "isActiveInTheZone" | "employeeId"
> & { employeeFullName: string; avatar: string; modeType: string | number | null; type: string };

/**
 * Taking pinCode out here leaves every other column in, so a column added to the table becomes
 * readable, filterable and sortable at once. Another secret column has to be taken out here too.
 */
const { pinCode, ...others } = columns;
export const columnsWithoutPin = Object.keys(others) as (keyof IdentifierRecord)[];

/** Numbers looked up in one statement. */
const CHUNK_QTY = 300;

/** Finds cards and other keys. PINs never leave the table this way. */
export abstract class IdentifierQueries extends ExchangeableModel<Columns> {
  /** One of them, or all when there is no number in the id. */
  read(id: number): Promise<BasicResponse<IdentifierRecord>>;
  read(id?: unknown): Promise<BasicResponse<IdentifierRecord | IdentifierRecord[]>>;
  /**
   * An id that doesn't parse as a number, such as undefined or a word, asks for the whole table.
   * Finding nothing is a failure either way, but only the request for all carries an empty list as
   * its data.
   */
  read(id?: unknown): Promise<BasicResponse<IdentifierRecord | IdentifierRecord[]>> {
    return attempt<IdentifierRecord | IdentifierRecord[]>(async () => {
      const isOne = !Number.isNaN(Number.parseInt(String(id), 10));
      const identifiers = await this.records(isOne ? { id: id as number } : {});
      const [first] = identifiers;
      if (!first) return failure("ERROR_NOT_FOUND", "Identifier not found in system", isOne ? undefined : []);
      return ok("Get identifier successfully", isOne ? first : identifiers);
    }, errorFromModel);
  }

  readEmployee(employeeId: number): Promise<BasicResponse<IdentifierRecord[]>> {
    return attempt(async () => {
      // Removed identifiers are left out here, whereas getByEmployee returns them too.
      return ok("Get identifier successfully", await this.records({ employeeId, active: notRemoved }));
    }, errorFromModel);
  }

  /** Finds the cards that can be handed out. */
  readWithout(): Promise<BasicResponse<IdentifierRecord[]>> {
    return attempt(async () => {
      const identifiers = await this.records({ employeeId: null, active: notRemoved });
      // Having no free card is reported as a failure with its own no-content status and an empty
      // list.
      if (identifiers.length === 0) return failure("SUCCESS_NO_CONTENT", "Identifier not in db", []);
      return ok("Get identifier successfully", identifiers);
    }, reduceModelResponse);
  }

  getByEmployee(employeeId: Maybe<number>): Promise<BasicResponse<IdentifierRecord[]>> {
    return attempt(async () => {
      // Without this check a null would select the cards that nobody holds, as the condition in
      // readWithout does.
      if (employeeId == null) return wrongIncomingData(employeeId);
      return ok("Get identifiers done successfully", await this.records({ employeeId }));
    }, errorFromModel);
  }

  getAllInfo(ids: Maybe<number[]>): Promise<BasicResponse<IdentifierRecord[]>> {
    return attempt(async () => {
      if (!Array.isArray(ids))
        return failure("ERROR_INVALID_PARAMETER", "Incoming data is null or does not array");
      // Ids without a row are dropped silently, so the result can be shorter than the list. It
      // fails only when none of them is found.
      const identifiers = await this.records({ id: ids });
      if (identifiers.length === 0)
        return failure("ERROR_NOT_FOUND", "Identifiers with incoming id not found");
      return ok("Get identifies done successfully", identifiers);
    }, errorFromModel);
  }

  /** Every passage asks for this one. */
  checkinCode(number: string): Promise<BasicResponse<IdentifierRecord>> {
    return attempt(async () => {
      // The match is exact, so the caller must pass the number as it is stored, with its leading
      // zeros. The active column isn't tested: a switched-off or removed card is found as well,
      // and the caller has to look at that value.
      const [identifier] = await this.table.find({ columns: columnsWithoutPin, where: { number }, limit: 1 });
      if (!identifier) return failure("ERROR_NOT_FOUND", "Code doesn't found in system", {});
      return ok("Code found in system", identifier);
    }, errorFromModel);
  }

  /**
   * The map is keyed by stored number, and a number that isn't known simply has no entry. An empty
   * or null list succeeds with an empty map.
   */
  findByNumbers(numbers: Maybe<string[]>): Promise<BasicResponse<Map<string, KnownNumber>>> {
    return attempt(async () => {
      const known = new Map<string, KnownNumber>();
      if (!numbers?.length) return ok("Empty numbers list", known);
      // Slicing bounds the size of each statement: 700 numbers become three, with 300, 300 and
      // 100. The last slice may be short, as slice stops at the end of the array.
      for (let start = 0; start < numbers.length; start += CHUNK_QTY) {
        const where = { number: numbers.slice(start, start + CHUNK_QTY) };
        for (const found of await this.table.find({ columns: ["number", "modeType", "active"], where }))
          known.set(found.number, found);
      }
      return ok("Find identifiers by numbers done", known);
    }, errorFromModel);
  }

  /** All numbers with one of these ends, which are hexadecimal digits. */
  async numbersEndingWith(ends: readonly string[]): Promise<string[]> {
    if (ends.length === 0) return [];
    // Each end becomes a suffix pattern, so A1B2 is matched as %A1B2. An end that is an empty
    // string would match every number.
    const where = { number: { [Op.or]: ends.map((end) => ({ [Op.like]: `%${end}` })) } };
    return (await this.table.find({ columns: ["number"], where })).map(({ number }) => number);
  }

  /** The ids of those in whose number, as the pages show it, the text occurs. */
  async findIdsByDisplayedNumber(text: string): Promise<number[]> {
    // Blank text gives no test, and then nothing is found instead of everything.
    const isFound = displayedNumberSearch(text);
    if (!isFound) return [];
    const ids: number[] = [];
    // The whole table is walked, since the database can't compare against a form that exists only
    // after formatting. Only the two needed columns are read, and they arrive in batches.
    for await (const cells of unhurried(this.table.digits(["id", "number"])))
      for (const cell of cells) {
        // A cell holds both values in one text: "17 0000001A2B3C" gives id 17 and that number. A
        // cell without a second part is tested as an empty number.
        const [id, number = ""] = cell.split(" ");
        if (isFound(number)) ids.push(Number(id));
      }
    return ids;
  }

  /** One page of the browser's list, searched by displayed number, owner and type. */
  readOnParameter(query: Maybe<IdentifiersQuery>) {
    return attempt(async () => {
      if (!isComplete(query)) return wrongIncomingData(query);
      const { whereLike, where, ...page } = query as typeof query & IdentifiersQuery;
      // The PIN isn't among the permitted names, because even a filter on it would tell its value
      // by which rows come back.
      const inView = allowedConditions(where, columnsWithoutPin);
      // The search narrows the filtered view and never widens it.
      const found = whereLike ? { [Op.and]: [inView, await this.search(whereLike)] } : inView;
      const { recordsTotal, data } = await this.table.page(page, this.sortable, found);
      if (data.length === 0) return failure("ERROR_NOT_FOUND", "Empty employees list", []);
      // The first total ignores the search text and the second respects it: with 500 identifiers
      // in view and 12 matches, they are 500 and 12.
      return ok("Pull data identifiers", {
        qtyIdentifiersInDB: await this.table.count(inView),
        qtyIdentifiersFilteredInDB: recordsTotal,
        identifiersList: await this.listed(data),
      });
    }, reduceModelResponse);
  }

  private records(where: Where<Columns>): Promise<IdentifierRecord[]> {
    return this.table.findAll(where, { columns: columnsWithoutPin });
  }

  private get sortable() {
    const own = Object.fromEntries(columnsWithoutPin.map((name) => [name, name]));
    // Sorting by owner goes through the employeeId reference, as the name isn't a column of this
    // table.
    return { ...own, "Employee.fullName": this.table.reached("employeeId", "fullName") };
  }

  /**
   * Turns the text into three lists of ids, and a row matches when it is in one of them. The text
   * is looked for as a whole in each place, so a number and a name typed together aren't split.
   */
  private async search(text: string): Promise<Where<Columns>> {
    const { Employee, IdentifierType } = this.models;
    const id = await this.findIdsByDisplayedNumber(text);
    const employeeId = await Employee.table.ids({ where: Employee.table.contains(text, ["fullName"]) });
    const types = await IdentifierType.table.ids({ where: IdentifierType.table.contains(text, ["type"]) });
    return { [Op.or]: [{ id }, { employeeId }, { identifierTypeId: types }] };
  }

  private async listed(identifiers: readonly IdentifierRow[]): Promise<ListedIdentifier[]> {
    const { Employee, IdentifierType } = this.models;
    // Owners and types are fetched once for the page, not once for each row.
    const owners = await Employee.table.byId(identifiers.map(({ employeeId }) => employeeId));
    const types = await IdentifierType.table.byId(
      identifiers.map(({ identifierTypeId }) => identifierTypeId),
    );
    // A card without a known owner gets empty texts for name and avatar. A mode that has no name
    // keeps its number, which is why modeType can be either.
    return identifiers.map((identifier) => {
      const { id, number, active, isGuest, validFrom, validTo, isActiveInTheZone, modeType, employeeId } =
        identifier;
      const owner = owners.get(employeeId);
      return {
        id,
        number,
        active,
        isGuest,
        validFrom,
        validTo,
        isActiveInTheZone,
        employeeId,
        employeeFullName: owner?.fullName ?? "",
        avatar: owner?.imgDist ?? "",
        modeType: IdentifierModeFlags.getNameByCode(modeType) ?? modeType,
        type: types.get(identifier.identifierTypeId)?.type ?? "",
      };
    });
  }
}
