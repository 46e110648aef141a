/**
 * Toasts and lasting lines lie above the page. An open dialog hides the rest of the page, from screen readers too, so
 * that their boards move into it.
 */
export function startBoards(): void {
  const follow = ({ target }: Event) => {
    if (!(target instanceof HTMLDialogElement)) return;
    const dialogs = [...document.querySelectorAll("dialog:modal")];
    for (const board of document.querySelectorAll<HTMLElement>(".board")) {
      (dialogs.at(-1) ?? document.body).append(board);
      raise(board);
    }
  };
  document.addEventListener("toggle", follow, { capture: true });
}

export function putOnBoard(name: "toast-board" | "line-board", message: HTMLElement): void {
  const board = document.querySelector<HTMLElement>(`.${name}`);
  board?.append(message);
  if (board) raise(board);
}

/** Brings it to the top of whatever lies above the page. */
function raise(board: HTMLElement): void {
  board.hidePopover();
  board.showPopover();
}
