import type { Controller } from "./types.ts";

const CARD = "0000001A2B3C";
const TYPE = { code: 2 };

/** Shows a card at either side every `TEST_ACCSESS_EVENT_INTERVAL` milliseconds, for trials without doors. */
export function startTestEvents(controller: Controller): NodeJS.Timeout | undefined {
  const interval = Number(process.env.TEST_ACCSESS_EVENT_INTERVAL);
  if (!(interval > 0)) return undefined;
  return setInterval(() => {
    const { props, services } = controller;
    services.accessGate.pushEvent({
      cntrlId: props.id,
      direction: Math.random() < 0.5 ? 0 : 1,
      code: CARD,
      time: Date.now(),
      type: TYPE,
      utcTimeZoneInfo: props.utcTimeZone,
    });
  }, interval);
}
