import { controlAt } from "./strayInput.ts";

/** The hand moves a little at every click. */
const STEADY = 5;

/**
 * A field that is left may grow, or say below why it can't be taken. That pushes away what was just pressed, before the
 * button of the mouse is up again, and the browser would lose the click.
 */
export function startPushedControls(): void {
  let pressed: { control: HTMLElement; top: number; x: number; y: number } | undefined;
  const topOf = (control: HTMLElement) => control.getBoundingClientRect().top;
  // At the window nobody has dropped the event yet.
  const listen = (type: "mousedown" | "mouseup", handle: (event: MouseEvent) => void) =>
    addEventListener(type, handle, { capture: true });
  listen("mousedown", (event) => {
    // The second click of a double click may hit what the first has brought there.
    const control = event.detail < 2 ? (controlAt(event) as HTMLElement | null) : null;
    pressed = control ? { control, top: topOf(control), x: event.clientX, y: event.clientY } : undefined;
  });
  listen("mouseup", ({ target, clientX, clientY }) => {
    if (!pressed || pressed.control.contains(target as Node)) return;
    const { control, top, x, y } = pressed;
    if (Math.hypot(clientX - x, clientY - y) < STEADY && topOf(control) !== top) control.click();
  });
}
