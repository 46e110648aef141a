import "./person.css";
import { html, noChange } from "lit-html";
import { Directive, directive, type ElementPart } from "lit-html/directive.js";
import { trunc } from "../runtime/text.ts";
import { showPhoto } from "./photos.ts";

const photo = directive(
  class extends Directive {
    #shown?: string | null;

    render(_address: string | null) {
      return noChange;
    }

    override update({ element }: ElementPart, [address]: [string | null]) {
      if (address !== this.#shown) showPhoto(element as HTMLImageElement, address);
      this.#shown = address;
      return noChange;
    }
  },
);

/** The photo of a person, fetched when it comes into view. Beside the name it needs no text of its own. */
export function personPhoto(address: string | null | undefined) {
  return html`<img class="person-photo" alt="" ${photo(address || null)} />`;
}

export function person(name: string | null | undefined, address: string | null | undefined) {
  return html`<span class="person">${personPhoto(address)}<span>${trunc(name || "-")}</span></span>`;
}
