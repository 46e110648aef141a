import { noChange } from "lit-html";
import { Directive, directive, type ElementPart } from "lit-html/directive.js";
import { switchOff } from "../runtime/busy.ts";

/** Switches a control of a template off while the condition holds, without taking the focus from it. */
export const off = directive(
  class extends Directive {
    render(_isOff: boolean) {
      return noChange;
    }

    override update({ element }: ElementPart, [isOff]: [boolean]) {
      switchOff(element as HTMLButtonElement, isOff);
      return noChange;
    }
  },
);
