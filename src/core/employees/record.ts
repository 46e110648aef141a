/*
 * Adds and changes the records of people. A new person is stored together with their access rules
 * in one save, while a later change touches the record alone and leaves the rules to
 * `replaceAccess`.
 */
import { isOutdated, type Opened, outdated } from "../../models/database/outdated.ts";
import { RowState } from "../../models/database/removal.ts";
import type { EmployeeInfo, EmployeeRow, NewEmployee } from "../../models/employee.ts";
import type { AccessSettings } from "../../models/parameters.ts";
import type { Models } from "../../models/registry.ts";
import { attempt, type BasicResponse, failure, isOk, ok, unwrap } from "../../utils/response.ts";

/* The record of a person. The kind of access in it is only written together with the rules. */

interface WithAccess {
  personalSettings: AccessSettings;
}

export async function replaceAccess(
  models: Models,
  employeeId: number,
  settings: AccessSettings,
): Promise<BasicResponse> {
  const replaced = await models.Parameter.replaceAccess({ employeeId }, settings);
  // Any failure becomes a plain "ERROR" that keeps its message, so callers need not know the
  // statuses of the rules.
  return isOk(replaced) ? replaced : failure("ERROR", replaced.message);
}

export function addWithAccess(
  models: Models,
  person: NewEmployee & WithAccess,
): Promise<BasicResponse<EmployeeRow>> {
  return models.connection.save(async () => {
    const added = await models.Employee.add(person);
    // `unwrap` throws if the rules fail, so the body never answers success for a person without
    // them.
    if (isOk(added)) unwrap(await replaceAccess(models, added.data.id, person.personalSettings));
    return added;
  });
}

/** Answers the record as it was. Nobody changes that of somebody who is removed. */
export function changeRecord(
  models: Models,
  { personalSettings, ...columns }: EmployeeInfo,
  id: number,
  opened: Opened,
): Promise<BasicResponse<EmployeeRow>> {
  return attempt(async () => {
    // Read before the write, because this state is both checked and answered.
    const former = unwrap(await models.Employee.pullProps(id));
    // Comes before the comparison with `opened`, so a removed person is reported as removed even
    // to an outdated page.
    if (former.state === RowState.REMOVED) return failure("ERROR_ACCESS_DENIED", "Employee is removed");
    if (isOutdated(former, opened)) return outdated();
    // `columns` no longer holds `personalSettings`, which were split off in the parameters.
    unwrap(await models.Employee.changeData(columns, id));
    return ok("Update employee done successfully", former);
  });
}
