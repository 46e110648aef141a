/*
 * Draws the access settings for "employee" with two buttons below: one calls
 * changeDepartment(false), the other prints what read returns, as JSON.
 */
import { html, render } from "lit-html";
import { find } from "../../runtime/dom.ts";
import { AccessSettings } from "../accessSettings.ts";

/** The access settings of an employee who follows the rules of a department, and can lose it. */
export function drawAccess(box: HTMLElement): void {
  const show = () => {
    find("output", box).textContent = JSON.stringify(settings.read());
  };
  // Drawn before the settings are made, since they take an element of this template. The click
  // handlers look up settings only when they run, by which time it is set.
  render(
    html`
      <div class="j-access-settings"></div>
      <button class="btn" type="button" @click=${() => settings.changeDepartment(false)}>Leave the department</button>
      <button class="btn" type="button" @click=${show}>Show the record</button>
      <output></output>
    `,
    box,
  );
  const settings = new AccessSettings(find(".j-access-settings", box), "employee");
  const joinDepartment = async () => {
    settings.changeDepartment(true);
    return true;
  };
  const stored = { accessTypeSource: "department", parameters: [] };
  void settings.open({ isOpen: () => true, stored, before: joinDepartment });
}
