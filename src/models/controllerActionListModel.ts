import { DataTypes } from "sequelize";
import { groupBy } from "../utils/groupBy.ts";
import { attempt, type BasicResponse, failure, ok } from "../utils/response.ts";
import { SharedTurns } from "../utils/sharedTurns.ts";
import { Turns } from "../utils/turns.ts";
import { date, json, primaryKey, type Row, reference } from "./database/columns.ts";
import { errorFromModel, type Maybe, Model, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { defineTable, type FoundPage, isComplete, type PageQuery } from "./database/table.ts";
import type { IdentifierRow } from "./identifier.ts";

const columns = {
  id: primaryKey(),
  /** The access rule, and the status of the card, each as JSON text: it is encoded once more on its way in. */
  accessType: json<string>()({ required: true }),
  statusFlags: json<string>()({ required: true }),
  /** When the card was first queued. */
  createdAt: date({ required: true, default: DataTypes.NOW }),
  identifierId: reference("Identifiers", { required: true, onDelete: "CASCADE" }),
  controllerId: reference("Controllers", { required: true, onDelete: "CASCADE" }),
};

type Columns = typeof columns;
export type ControllerActionRow = Row<Columns>;

const shownOfCard = ["id", "number", "active", "validFrom", "validTo"] as const;

/** An action as it is shown; the card can be gone. */
export type ListedAction = Omit<ControllerActionRow, "controllerId"> & {
  identifier: Partial<Pick<IdentifierRow, (typeof shownOfCard)[number]>>;
};

interface Pair {
  identifierId: number;
  controllerId: number;
}

/** The latest state of a card for a controller: its access rule and its flags. */
interface Change {
  accessType: object;
  statusFlags: object;
}

/** Changes of cards that wait to be written into controllers, at most one for a card and a controller. */
export class ControllerAction extends Model<Columns> {
  static readonly definition = defineTable("ControllerActions", columns, ["controllerId", "identifierId"]);

  /**
   * A controller that is loaded reads alone what waits for it. What somebody hands over meanwhile would be stored, and never
   * reach it.
   */
  readonly handovers = new SharedTurns();

  /** The queues of all controllers change one after another, each together with its rows. */
  private readonly queues = new Turns();

  changeQueues<T>(change: () => Promise<T>): Promise<T> {
    return this.queues.take("rows", change);
  }

  /**
   * Queues changes of cards, the latest change of each for its controller: it takes the place of what waited for the card
   * there. Answers with the ids of the rows. Nobody else may store any meanwhile.
   */
  storeAll(changes: readonly (Pair & Change)[]): Promise<BasicResponse<(pair: Pair) => number>> {
    return attempt(async () => {
      const latest = new Map(changes.map((change) => [keyOf(change), change]));
      const identifierId = [...new Set(changes.map((change) => change.identifierId))];
      const controllerId = [...new Set(changes.map((change) => change.controllerId))];
      const columns = ["identifierId", "controllerId"] as const;
      const standing = await this.table.findAll({ identifierId, controllerId }, { columns });
      const ids = new Map(standing.map((row) => [keyOf(row), row.id]));
      const [known = [], unknown = []] = [true, false].map((isKnown) =>
        [...latest].filter(([key]) => ids.has(key) === isKnown),
      );
      await this.table.connection.transaction(async () => {
        // Alike ones go in one statement: the new rule of a department is the same for all its people.
        for (const alike of groupBy(known, ([, change]) => JSON.stringify(textsOf(change))).values()) {
          const id = alike.map(([key]) => ids.get(key) ?? 0);
          for (const [, change] of alike.slice(0, 1)) await this.table.update(textsOf(change), { id });
        }
        const rows = unknown.map(([, change]) => ({
          ...textsOf(change),
          identifierId: change.identifierId,
          controllerId: change.controllerId,
        }));
        for (const row of await this.table.insertAll(rows)) ids.set(keyOf(row), row.id);
      });
      return ok("Actions stored", (pair: Pair) => ids.get(keyOf(pair)) ?? 0);
    }, errorFromModel);
  }

  deleteSome(controllerId: number, ids: readonly number[]): Promise<BasicResponse<number>> {
    return attempt(async () => {
      return ok("Actions delete successfully", await this.table.delete({ controllerId, id: [...ids] }));
    }, errorFromModel);
  }

  getAllByIdentId(identifierId: Maybe<number>): Promise<BasicResponse<ControllerActionRow[]>> {
    return attempt(async () => {
      if (identifierId == null) return wrongIncomingData(identifierId);
      return ok("Ids get successfully", await this.table.find({ where: { identifierId } }));
    }, errorFromModel);
  }

  getAllByCntrlId(controllerId: Maybe<number>): Promise<BasicResponse<ControllerActionRow[]>> {
    return attempt(async () => {
      if (controllerId == null) return wrongIncomingData(controllerId);
      return ok("Ids get successfully", await this.table.find({ where: { controllerId } }));
    }, errorFromModel);
  }

  deleteAllByCntrlId(controllerId: Maybe<number>): Promise<BasicResponse<number>> {
    return attempt(async () => {
      if (controllerId == null) return wrongIncomingData(controllerId);
      return ok("Actions delete successfully", await this.table.delete({ controllerId }));
    }, errorFromModel);
  }

  deleteAllByIdnId(identifierId: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (identifierId == null) return wrongIncomingData(identifierId);
      const deleted = await this.table.delete({ identifierId });
      if (!deleted) return failure("ERROR_NOT_FOUND", "Action by this crd not found");
      return ok("Destroy all action by this cards");
    }, errorFromModel);
  }

  /** Takes one back. It may have got half-way, so that nobody knows any more what the door holds of the card. */
  delete(controllerId: Maybe<number>, id: Maybe<number>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (controllerId == null || id == null) return wrongIncomingData(controllerId, id);
      const action = await this.table.findOne({ id, controllerId });
      if (action) await this.models.ControllerMemory.updateRule(controllerId, [action.identifierId], "");
      await this.table.delete({ id, controllerId });
      return ok("Destroy action done");
    }, errorFromModel);
  }

  deleteOne(pair: Partial<Pair>): Promise<BasicResponse<ControllerActionRow>> {
    return attempt(async () => {
      const { identifierId, controllerId } = pair;
      if (identifierId == null || controllerId == null) return wrongIncomingData(pair);
      const action = await this.table.findOne({ identifierId, controllerId });
      if (!action)
        return failure(
          "ERROR_NOT_FOUND",
          `Memory cell for identfier:[${identifierId}] in controller:[${controllerId}]`,
        );
      await this.table.delete({ id: action.id });
      return ok("Update identifier in memory done successfully", action);
    }, errorFromModel);
  }

  deleteOneByProps(pair: Partial<Pair>): Promise<BasicResponse<ControllerActionRow>> {
    return this.deleteOne(pair);
  }

  deleteAll(identifierId: Maybe<number>, controllerIds: Maybe<number[]>): Promise<BasicResponse<undefined>> {
    return attempt(async () => {
      if (identifierId == null || !controllerIds) return wrongIncomingData(identifierId, controllerIds);
      await this.table.delete({ identifierId, controllerId: controllerIds });
      return ok("Delete identifier in memory done successfully");
    }, reduceModelResponse);
  }

  /** One page of a controller's actions. A search text filters nothing. */
  getAllByCntrlIdAndFilter(
    query: Maybe<PageQuery>,
    controllerId: number,
  ): Promise<BasicResponse<FoundPage<ListedAction>>> {
    return attempt(async () => {
      if (!isComplete(query)) return wrongIncomingData(query, controllerId);
      const { data: actions, ...totals } = await this.table.page(
        { ...query, whereLike: "" },
        {
          accessType: "accessType",
          statusFlags: "statusFlags",
          createdAt: "createdAt",
          "Identifier.number": this.table.reached("identifierId", "number"),
        },
        { controllerId },
      );
      if (actions.length === 0) return failure("ERROR_NOT_FOUND", "Controllers does not have any events", []);
      return ok("Controllers events get ok", { ...totals, data: await this.listed(actions) });
    });
  }

  /** One of them, as the list shows it. */
  async findListed(controllerId: number, id: number): Promise<ListedAction | undefined> {
    const [listed] = await this.listed(await this.table.findAll({ id, controllerId }));
    return listed;
  }

  private async listed(actions: readonly ControllerActionRow[]): Promise<ListedAction[]> {
    const ids = actions.map(({ identifierId }) => identifierId);
    const cards = await this.models.Identifier.table.byId(ids, shownOfCard);
    return actions.map(({ controllerId, ...action }) => ({
      ...action,
      identifier: cards.get(action.identifierId) ?? {},
    }));
  }
}

function keyOf({ identifierId, controllerId }: Pair): string {
  return `${identifierId} ${controllerId}`;
}

function textsOf({ accessType, statusFlags }: Change) {
  return { accessType: JSON.stringify(accessType), statusFlags: JSON.stringify(statusFlags) };
}
