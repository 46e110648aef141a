import { json, primaryKey, type Row, string } from "./database/columns.ts";
import { Model } from "./database/model.ts";
import { defineTable } from "./database/table.ts";

/** Whom or what a change is about. */
export interface ChangeSubject {
  identifierId?: number;
  employeeId?: number | null;
  departmentId?: number | null;
  entityId?: number;
  controllerId?: number;
}

const columns = {
  id: primaryKey(),
  /** The name of the event that told of it. */
  event: string({ required: true }),
  data: json<ChangeSubject>()({ required: true }),
};

export type WaitingChange = Row<typeof columns>;

/** Changes of cards, rules and hours that the controllers haven't got to do yet. They outlive the end of the server. */
export class WaitingAccessChange extends Model<typeof columns> {
  static readonly definition = defineTable("WaitingAccessChanges", columns);

  async add(event: string, subject: ChangeSubject): Promise<void> {
    const { identifierId, employeeId, departmentId, entityId, controllerId } = subject;
    const data = { identifierId, employeeId, departmentId, entityId, controllerId };
    await this.table.insert({ event, data });
  }
}
