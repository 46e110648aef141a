/*
 * Puts the card table on the page and ties its buttons to what they do. Each handler gets the card
 * of the clicked row and passes on a callback that brings the table up to date after the change.
 * Adding, editing and both kinds of deletion reload the table, restoring restarts it, and the
 * switch changes its one row in place.
 */
import type { ListedCard } from "../../../src/routes/mangment/identifiersController.ts";
import { runCommand } from "../../runtime/command.ts";
import { find } from "../../runtime/dom.ts";
import { LANG_FILE } from "../../runtime/language.ts";
import { cardRow } from "../../widgets/cardColumns.ts";
import { getIdentifierNumberAllFormat } from "../../widgets/cardNumbers.ts";
import { filteredTable } from "../../widgets/filteredTable.ts";
import { DeleteCard, IdentifierDialog } from "../../widgets/identifierDialog.ts";
import { openRestoration } from "../../widgets/restoration.ts";
import type { PagedTable } from "../../widgets/table.ts";
import { identifierColumns } from "./columns.ts";
import { openFinalRemoval } from "./removal.ts";

/** The cards of the site, at first those that somebody has, with all that can be done to them. */
export function GetIdentifiers(): PagedTable<ListedCard> {
  const { filter } = LANG_FILE.identifiersManagement;
  const choices = {
    "identifiers-with-owner": filter.withOwner,
    "identifiers-without-owner": filter.withoutOwner,
    "identifiers-active": filter.active,
    "identifiers-not-active": filter.notActive,
    guests: filter.guests,
    "identifiers-removed": filter.removed,
    all: filter.all,
  };
  const cards = filteredTable<ListedCard>(
    "identifiers/filter",
    { title: filter.title, name: "filter-identifiers", choices },
    { id: "identifiers-table", columns: identifierColumns(), key: ({ id }) => id, row: cardRow },
  );
  // Wrapped in a function so that the reload happens when a command calls it, not while the
  // handlers are being attached.
  const refresh = () => cards.reload();
  // One dialog serves both adding and editing; the call to add or edit decides which it is.
  const dialog = new IdentifierDialog({ hasOwner: true });
  find(".j-add-card").addEventListener("click", () => dialog.add(refresh));
  cards.onClick("j-btn-edit", ({ id }, button) => dialog.edit(id, button, refresh));
  cards.onClick("j-btn-del", ({ id }, button) => DeleteCard(id, button, refresh));
  cards.onClick("j-btn-restore", (card) => restore(card, () => cards.restart()));
  cards.onClick("j-btn-full-delete", (card) => openFinalRemoval(card, refresh));
  cards.onClick("j-switch-state", (card, toggle: HTMLInputElement) =>
    EditActiveIdentifier(cards, card, toggle),
  );
  return cards;
}

/** The user has switched a card on or off. */
async function EditActiveIdentifier(
  cards: PagedTable<ListedCard>,
  { id }: ListedCard,
  toggle: HTMLInputElement,
): Promise<void> {
  // Read before the request: by the time the answer comes, the table may have been drawn anew or
  // the switch moved.
  const isOn = toggle.checked;
  await runCommand({
    url: `identifier/${id}/active`,
    method: "PUT",
    data: { active: isOn ? "ACTIVE" : "DISABLED" },
    button: toggle,
    // The row is changed in the table's own data, with 1 for on and 0 for off, so the user's page
    // and scrolling needn't wait for a reload. Cards with another id are handed back as they are.
    refresh: () => {
      cards.change((card) => (card.id === id ? { ...card, active: Number(isOn) } : card));
      // An answer that is on its way may still tell the state before.
      if (cards.isLoading) void cards.reload();
    },
  });
  // The switch finally follows the table's data, not the click. If a card at 0 is switched on and
  // the server refuses, refresh hasn't run, the row still says 0 and the switch goes back to off.
  // A switch that no longer belongs to a row ends as off.
  toggle.checked = cards.rowOf(toggle)?.active === 1;
}

/**
 * Shows the number in four notations, so that the card can be recognised by whichever one is
 * printed or known, and leaves the reason and the request to openRestoration.
 */
function restore({ id, number }: ListedCard, refresh: () => unknown): void {
  const { title, comment, restoreBtn } = LANG_FILE.identifiersManagement.restoreModal;
  const { EM_MARINE, DECIMAL, DALLAS, CODE } = getIdentifierNumberAllFormat(number);
  openRestoration({
    title,
    facts: [
      ["Em-Marine:", EM_MARINE],
      ["Decimal:", DECIMAL],
      ["Dallas:", DALLAS],
      ["Code:", CODE],
    ],
    reasonLabel: comment,
    button: restoreBtn,
    url: `identifier/restore/${id}`,
    refresh,
  });
}
