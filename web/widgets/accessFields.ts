import { html } from "lit-html";
import { LANG_FILE } from "../runtime/language.ts";

export type WorkZone = "yes" | "no" | "department";
export type Access = "ever" | "never" | "schedule" | "department";

/** What the settings of a department offer, and those of an employee. */
export interface Variant {
  accessTypes: readonly ("allow" | "entity" | "department")[];
  /** The choices in their order, for all zones at once and for one. */
  everywhere: { workZone: readonly WorkZone[]; access: readonly Access[] };
  zone: { workZone: readonly WorkZone[]; access: readonly Access[] };
  /** What a new record starts with. */
  start: { workZone: WorkZone; access: Access };
  /** Under this name the browser keeps the height of the list of zones. */
  rowsKey: string;
}

export const variants = {
  department: {
    accessTypes: ["allow", "entity"],
    everywhere: { workZone: ["yes", "no"], access: ["ever", "never"] },
    zone: { workZone: ["no", "yes"], access: ["never", "ever", "schedule"] },
    start: { workZone: "yes", access: "ever" },
    rowsKey: "departments.objectListRows",
  },
  employee: {
    accessTypes: ["allow", "entity", "department"],
    everywhere: { workZone: ["department", "no", "yes"], access: ["department", "never", "ever"] },
    zone: { workZone: ["department", "no", "yes"], access: ["department", "schedule", "never", "ever"] },
    start: { workZone: "no", access: "never" },
    rowsKey: "employees.objectListRows",
  },
} satisfies Record<string, Variant>;

export const DEPARTMENT = "department";
export const NO_ZONE = "0";

/** The fields of `AccessSettings`. */
export function accessFields({ accessTypes, everywhere, zone }: Variant) {
  const { employee } = LANG_FILE;
  const { allow, entity, department, yes, no, byDepartment, ever, never, scheduled } = employee;
  const workZones = { yes, no, department: byDepartment };
  const accesses = { ever, never, schedule: scheduled, department: employee.timetableOfTheDepartment };
  return html`
    <div class="notice j-access-notice" role="status" tabindex="-1" hidden></div>
    <div class="access-fields j-access-fields">
      ${choices("access-type", employee.accessType, accessTypes, { allow, entity, department })}
      <div class="access-block j-settings-allow" data-access-type="allow">
        ${choices("allow-work-zone", employee.workZone, everywhere.workZone, workZones)}
        ${choices("allow-access", employee.access, everywhere.access, accesses)}
      </div>
      <div class="access-block j-settings-entity" data-access-type="entity">
        <label class="access-zones">
          <span class="form-label">${employee.objectList}</span>
          <select class="form-select" name="object-list" size="5"><option value=${NO_ZONE} hidden></option></select>
        </label>
        <div class="access-block j-settings-object-options">
          ${choices("work-zone", html`${employee.workZone} <span class="j-zone-name" ?hidden=${!accessTypes.includes(DEPARTMENT)}></span>`, zone.workZone, workZones)}
          ${choices("access", employee.access, zone.access, accesses)}
          <div class="access-periods j-periods"></div>
        </div>
      </div>
      <p class="j-settings-department" data-access-type="department">${employee.departmentInfo}</p>
    </div>
  `;
}

function choices<Value extends string>(
  name: string,
  title: unknown,
  values: readonly Value[],
  labels: Record<Value, string>,
) {
  const choice = (value: Value) => html`
    <label class="form-check">
      <input class="form-check-input" type="radio" name=${name} value=${value} />
      <span class="form-check-label">${labels[value]}</span>
    </label>
  `;
  return html`<fieldset class="choices"><legend class="form-label">${title}</legend>${values.map(choice)}</fieldset>`;
}

export function periodBox(isTicked: number) {
  return html`<input
    class="form-check-input"
    type="checkbox"
    name="active"
    aria-label=${LANG_FILE.activate}
    .checked=${Boolean(isTicked)}
  />`;
}
