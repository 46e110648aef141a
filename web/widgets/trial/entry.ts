/*
 * Draws a form of six fields, joins each to a widget for its input, and on submit prints the
 * values as JSON. The drawing has to come first, because the widgets attach to the inputs it
 * makes. The pickers in turn supply the read functions from which the form gets its values.
 */
import { html, render } from "lit-html";
import { find } from "../../runtime/dom.ts";
import { Form } from "../../runtime/forms.ts";
import { optional } from "../../runtime/readers.ts";
import { ChangeMaskIdentifierInput, cardNumber } from "../cardEntry.ts";
import { DateTimePicker, TimePicker } from "../datePicker.ts";

/** A form with the fields that take what is typed or pasted as a whole or not at all. It shows what it would send. */
export function drawEntry(box: HTMLElement): void {
  const field = (name: string, label: string) =>
    html`<label class="form-label">${label}<input class="form-control" name=${name} /></label>`;
  render(
    html`
      <form novalidate>
        ${field("card", "Card number")} ${field("moment", "Moment")} ${field("birthday", "Birthday")}
        ${field("since", "Since")} ${field("time", "Time")} ${field("margin", "Margin")}
        <button class="btn" type="submit">Take</button>
        <output></output>
      </form>
    `,
    box,
  );
  const input = (name: string) => find<HTMLInputElement>(`[name="${name}"]`, box);
  ChangeMaskIdentifierInput(input("card"), "EM_MARINE");
  // Date.now is handed over uncalled, so the limit isn't fixed at the moment of drawing.
  const moment = new DateTimePicker(input("moment"), { latest: Date.now });
  // Months count from 0: this is 12 March 2025, 10:30 local time.
  moment.time = new Date(2025, 2, 12, 10, 30).getTime();
  const birthday = new DateTimePicker(input("birthday"), { latest: Date.now, isDay: true });
  const since = new DateTimePicker(input("since"), { startsNow: true });
  const time = new TimePicker(input("time"));
  time.timeOfDay = 29_100_000;
  const margin = new TimePicker(input("margin"), true);
  margin.timeOfDay = 900_000;
  // The keys match the names of the inputs. The read functions are passed without their pickers,
  // so they must work when called on their own.
  const readers = {
    card: optional(cardNumber(() => "EM_MARINE")),
    moment: moment.read,
    birthday: optional(birthday.read),
    since: optional(since.read),
    time: time.read,
    margin: margin.read,
  };
  new Form(find("form", box), readers).onSubmit((values) => {
    // Of the card only DALLAS is shown; without a card it is undefined, and JSON leaves the key
    // out.
    find("output", box).textContent = JSON.stringify({ ...values, card: values.card?.DALLAS });
  });
}
