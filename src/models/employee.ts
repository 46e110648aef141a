import { Op } from "sequelize";
import { attempt, type BasicResponse, failure, ok, unexpected, unwrap } from "../utils/response.ts";
import { withSingleBlanks } from "../utils/singleBlanks.ts";
import { ChangeEvents, names } from "./database/changeEvents.ts";
import type { NewRow } from "./database/columns.ts";
import { type Maybe, type UpdateResult, wrongIncomingData } from "./database/model.ts";
import { reduceModelResponse } from "./database/reduceModelResponse.ts";
import { RowState } from "./database/removal.ts";
import { defineTable, type Where } from "./database/table.ts";
import { type Columns, columns, type EmployeeRow } from "./employee/columns.ts";
import { EmployeeQueries } from "./employee/queries.ts";
import { membersOf } from "./employee/scope.ts";
import { noAccess } from "./parameters.ts";

export type { EmployeeRow } from "./employee/columns.ts";
export type { PickerRecord } from "./employee/picker.ts";
export type { DetailedEmployee, FullEmployee } from "./employee/records.ts";

/** What the browser and imports send beside the columns. */
interface FormFields {
  birthdayUnixTime?: number | null;
  /** The access settings, with the kind of access that the employee gets. */
  personalSettings?: { accessType: string };
}

export type NewEmployee = Omit<NewRow<Columns>, "accessTypeSource"> & {
  accessTypeSource?: string;
} & FormFields;
export type EmployeeInfo = Partial<EmployeeRow> & FormFields;

const EventsAlias = names("CREATE", "UPDATE", "DELETE", "PARAMETER_UPDATE");

/** The people whom the doors know: employees and guests. */
export class Employee extends EmployeeQueries {
  static readonly definition = defineTable("Employees", columns);

  readonly EventsAlias = EventsAlias;
  readonly events = new ChangeEvents<keyof typeof EventsAlias>(this.models);

  add(employee: NewEmployee): Promise<BasicResponse<EmployeeRow>> {
    return this.table.connection.save(async () => {
      const { birthdayUnixTime, personalSettings } = employee;
      const values = {
        ...this.table.ownFields(employee),
        fullName: employee.fullName && withSingleBlanks(employee.fullName),
        birthday: birthdayUnixTime ?? employee.birthday,
        accessTypeSource: employee.accessTypeSource ?? personalSettings?.accessType,
        shortName: employee.shortName || "",
        position: employee.position || "",
      } as NewRow<Columns>;
      // Older versions have stored the blanks of a name as they were sent.
      if (await this.table.findOne(this.namesakes({ ...values, fullName: employee.fullName })))
        return failure("ERROR_ALREADY_EXIST", "Erorr employee alredy exist.");
      const created = await this.table.insert(values);
      return this.events.raise("CREATE", ok("Create employee done successfully.", created));
    }, this.events.raiseFailure("CREATE"));
  }

  /** Without settings the kind of access stays: `Parameter.replaceAccess` changes it together with the rules. */
  changeData(info: Maybe<EmployeeInfo>, id: Maybe<number>): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      if (!info || id == null) return wrongIncomingData(info, id);
      const { comment, description, fullName, shortName, personalNumber, position } = info;
      const { imgDist, sex, isGuest, personalRate } = info;
      const changed = await this.table.update(
        {
          comment,
          description,
          fullName: fullName && withSingleBlanks(fullName),
          shortName,
          personalNumber,
          position,
          imgDist,
          sex,
          isGuest,
          personalRate,
          birthday: info.birthdayUnixTime,
          accessTypeSource: info.personalSettings?.accessType,
        },
        { id },
      );
      return this.events.raise(
        "UPDATE",
        changed
          ? ok("Update employee done successfully", [changed])
          : failure("ERROR", "Update employee done with errors", [changed]),
      );
    }, this.events.raiseFailure("UPDATE"));
  }

  /** Cards, memberships, rules and lock periods stay; to take the cards back is up to the caller. */
  delete(id: number): Promise<BasicResponse<UpdateResult>> {
    return attempt(async () => {
      const changed = await this.table.update({ state: RowState.REMOVED }, { id });
      if (!changed) return failure("ERROR", "No found employee.");
      return this.events.raise("DELETE", ok("Delete employee done successfuly.", [changed]));
    }, this.events.raiseFailure("DELETE"));
  }

  restore(id: number): Promise<BasicResponse<number>> {
    return attempt(async () => {
      const changed = await this.table.update({ state: RowState.ON }, { id });
      return changed ? ok("Restore employee successful", id) : failure("ERROR", "Error restore employee", id);
    }, reduceModelResponse);
  }

  /** Clears the link of the photo, which the answer still has: its file is the caller's business. */
  deleteAvatar(id: Maybe<number>): Promise<BasicResponse<EmployeeRow>> {
    return attempt(async () => {
      if (id == null) return failure("ERROR_INVALID_PARAMETER", "Employee id is null.", [id]);
      const employee = await this.table.findById(id);
      if (!employee) return failure("ERROR_NOT_FOUND", "Employee not found");
      // The editor that is open meanwhile has asked for it itself.
      await this.table.update({ imgDist: null }, { id }, { silent: true });
      return ok("Delete employee avatar done successful", employee);
    }, unexpected("Change data employee error"));
  }

  /** Before a department is deleted, the members who follow its rules lose their access. */
  deleteDepartment(departmentId: Maybe<number>): Promise<BasicResponse<undefined>> {
    return this.table.connection.save(async () => {
      if (departmentId == null) return wrongIncomingData(departmentId);
      const members = await membersOf(this.models, [departmentId]);
      if (members.length === 0) return failure("ERROR", "No found department.", []);
      const where = { id: members, accessTypeSource: "department" };
      const followers = await this.table.ids({ where });
      unwrap(await this.models.Parameter.replaceAccess({ employeeId: followers }, noAccess));
      const message = "Update parameters after delete departaments";
      for (const employeeId of followers)
        await this.events.tell("PARAMETER_UPDATE", ok(message, { employeeId }));
      return ok("Delete department done successfuly.");
    }, reduceModelResponse);
  }

  /** Databases that an older version migrated refuse to delete people who have lock periods. */
  protected override deleteAll(): Promise<number> {
    return this.table.connection.transaction(async () => {
      await this.models.EmployeesLockMode.table.delete();
      return super.deleteAll();
    });
  }

  /** People in the same state whose names contain these. An empty name is contained only in an empty one. */
  private namesakes({ fullName, shortName, state }: NewRow<Columns>): Where<Columns> {
    const containing = (column: "fullName" | "shortName", name: Maybe<string>) => {
      const text = name?.trim();
      return text ? this.table.contains(text, [column]) : { [column]: "" };
    };
    return {
      [Op.and]: [
        containing("shortName", shortName),
        containing("fullName", fullName),
        { state: state ?? RowState.OFF },
      ],
    };
  }
}
