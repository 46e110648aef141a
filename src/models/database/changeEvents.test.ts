import { expect, test, vi } from "vitest";
import { ok } from "../../utils/response.ts";
import { ChangeEvents, names } from "./changeEvents.ts";

const onceStored = (tell: () => void) => tell();

test("a listener that fails keeps neither the others nor the caller from going on", async () => {
  const aliases = names("CREATE", "UPDATE");
  const events = new ChangeEvents<keyof typeof aliases>({ connection: { onceStored } } as never);
  const result = ok("done");
  const printed = vi.spyOn(console, "log").mockImplementation(() => {});
  const heard = vi.fn();
  events.on(aliases.CREATE, () => {
    throw new Error("thrown");
  });
  events.on(aliases.CREATE, async () => {
    throw new Error("rejected");
  });
  events.once(aliases.CREATE, heard);
  events.raise("CREATE", result);
  events.raise("CREATE", result);
  expect(heard.mock.calls).toEqual([["CREATE", result]]);
  await vi.waitFor(() => expect(printed).toHaveBeenCalledTimes(4));
});
