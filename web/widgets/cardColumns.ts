import { html } from "lit-html";
import type { ListedCard } from "../../src/routes/mangment/identifiersController.ts";
import { trunc } from "../runtime/text.ts";
import { instantText } from "../runtime/time.ts";
import { drowIdentifierCart } from "./cardDisplay.ts";
import { isIdentifierExpired } from "./cardNumbers.ts";
import { personPhoto } from "./person.ts";
import { stateTint } from "./states.ts";
import type { Column } from "./table.ts";

const OWNER_NAME_LENGTH = 60;

/** The titles, which each list of cards has in its own section of the dictionary. */
type Titles = Record<"owner" | "number" | "validFrom" | "validTo", string>;

/** What all lists of cards show. */
export function cardColumns(titles: Titles): Record<keyof Titles, Column<ListedCard>> {
  const { owner, number, validFrom, validTo } = titles;
  return {
    owner: {
      name: "employeeFullName",
      title: owner,
      cell: ({ employeeFullName, avatar }) => html`
        <span class="person">${personPhoto(avatar)}<span>${trunc(employeeFullName, OWNER_NAME_LENGTH)}</span></span>
      `,
    },
    number: { name: "number", title: number, width: 7, cell: (card) => drowIdentifierCart(card.number) },
    validFrom: { name: "validFrom", title: validFrom, width: 7.5, cell: (card) => dateText(card.validFrom) },
    validTo: { name: "validTo", title: validTo, width: 7.5, cell: (card) => dateText(card.validTo) },
  };
}

const dateText = (time: number | null) => (time ? instantText(time) : "");

/** A card that is switched off, one that is valid no longer and one that is removed each have their look. */
export function cardRow({ id, active, validTo }: Pick<ListedCard, "id" | "active" | "validTo">) {
  return { id, class: `${stateTint(active)} ${isIdentifierExpired(validTo) ? "identifier-expired" : ""}` };
}
