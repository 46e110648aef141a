import { startAddition } from "./addition.ts";
import { startLending } from "./lending.ts";
import { GetIdentifiers } from "./list.ts";

document.addEventListener("lang-ready", () => {
  const cards = GetIdentifiers();
  startAddition(cards);
  startLending(cards);
});
