/*
 * Draws a form of two fieldsets and lets Steps lead through them. The same reader of the form
 * decides whether the first step is done and supplies what is printed on saving.
 */
import { html, render } from "lit-html";
import { find } from "../../runtime/dom.ts";
import { Form } from "../../runtime/forms.ts";
import { filled, optional } from "../../runtime/readers.ts";
import { money, startMoneyField } from "../money.ts";
import { Steps } from "../steps.ts";

export function drawSteps(box: HTMLElement): void {
  render(
    html`
      <form>
        <fieldset class="step">
          <label class="form-label">Name<input class="form-control" name="name" /></label>
          <label class="form-label">Rate<input class="form-control" name="rate" /></label>
        </fieldset>
        <fieldset class="step">
          <label class="form-label">Comment<input class="form-control" name="comment" /></label>
        </fieldset>
      </form>
      <output></output>
    `,
    box,
  );
  // The field must be drawn by now, as must the form that the next two objects take.
  startMoneyField(find("[name=rate]", box));
  // The comment has no reader here, so it neither holds up a step nor appears in the output.
  const details = new Form(find("form", box), { name: filled, rate: optional(money) });
  new Steps(find("form", box), {
    steps: [
      { title: "Details", help: "A <b>clear</b> name", isDone: () => details.read() !== undefined },
      { title: "More" },
    ],
    onSave: () => {
      find("output", box).textContent = JSON.stringify(details.read());
    },
  });
}
