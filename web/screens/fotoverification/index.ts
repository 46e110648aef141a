import "./index.css";
import { startFilter } from "./filterDialog.ts";
import { DrawEvent, GetOldEvents, startOver } from "./passages.ts";
import { WSCLientClass } from "./socket.ts";

/* The socket tells who passes, passages.ts keeps who has passed, and look.ts shows them. */

const client = new WSCLientClass();

document.addEventListener("lang-ready", () => {
  DrawEvent();
  startFilter(() => {
    client.sendUpdateFilter();
    startOver();
  });
  void GetOldEvents();
  void client.start();
});
