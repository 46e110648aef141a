import { noChange } from "lit-html";
import { Directive, directive, type ElementPart } from "lit-html/directive.js";

/**
 * Switches a control off while the condition holds. One that has the focus would lose it by being disabled, and a list
 * that redraws itself must not take it away: such a control only takes no clicks.
 */
export const off = directive(
  class extends Directive {
    render(_isOff: boolean) {
      return noChange;
    }

    override update({ element }: ElementPart, [isOff]: [boolean]) {
      const control = element as HTMLButtonElement | HTMLInputElement;
      control.disabled = isOff && !control.matches(":focus");
      control.classList.toggle("disabled", isOff);
      control.ariaDisabled = isOff ? "true" : null;
      return noChange;
    }
  },
);
