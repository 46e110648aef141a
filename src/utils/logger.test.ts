/*
 * Checks which lines the two loggers print and how they look, by catching what they hand to
 * `console.log`. Levels, layout, the caller's name and the cleaning of outside texts are all
 * judged by the finished line, with its time masked.
 */
import { afterEach, beforeEach, expect, type MockInstance, test, vi } from "vitest";
import { checkLogLevel, consoleMessage, Log } from "./logger.ts";
import { BasicResponse } from "./response.ts";

let print: MockInstance;
/**
 * The text is the second argument, after "%s". The time depends on clock and locale, so the
 * bracket that holds it is replaced.
 */
const lines = () =>
  print.mock.calls.map(([, line]) => (line as string).replace(/\[[^\][]*\d:\d\d[^\]]*\]/, "[time]"));

beforeEach(() => {
  print = vi.spyOn(console, "log").mockImplementation(() => {});
  // With this value the caller is left out, which leaves two blanks after the colour.
  vi.stubEnv("ENV_FILE", "build");
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

// Of a text the leading digits count, so "3x" gives 3. A number is taken as it is: 2.5 matches no
// level and falls back to 5.
test.each([
  ["3", 3],
  ["3x", 3],
  [6, 6],
  ["7", 5],
  [0, 5],
  ["", 5],
  ["abc", 5],
  [undefined, 5],
  [2.5, 5],
])("the level %j counts as %i", (given, level) => {
  expect(checkLogLevel(given)).toBe(level);
});

test("prints what its level lets through, in the layout of each level", () => {
  const log = new Log("CONVERTER", "3");
  log.info(() => {
    throw new Error("built without being printed");
  });
  log.warn({ a: 1 });
  log.error("two", { b: 2 });
  log.critical(() => "late");
  expect(lines()).toEqual([
    "\u001b[35m  [time][WARN][CONVERTER][ { a: 1 } ]",
    "\u001b[31m  [time][ERROR][CONVERTER][ two { b: 2 } ]",
    "\u001b[36m  [time][CRIT][CONVERTER][late]",
  ]);
});

test("a database error shows its text and place, never the values of its statement", () => {
  // Printing the whole error object would show this property too.
  const error = Object.assign(new Error("refused"), { parameters: ["$2a$06$secret"] });
  // The database layer makes the stack before it knows the text.
  error.stack = error.stack?.replace("refused", "");
  const log = new Log("MODEL", 5);
  log.error(error);
  log.error(new BasicResponse("ERROR", "not stored", error));
  expect(lines()[0]).toMatch(/Error: refused\n.*logger\.test\.ts/);
  expect(lines()[1]).toContain("[ ERROR::not stored ]");
  expect(lines().join()).not.toContain("secret");
});

test("what comes from outside forges no line and no colour", () => {
  const login = "x]\n\u001b[32m [INFO][root";
  new Log("APP", 5).info(login);
  new Log("APP", 5).error(login, new Error(login));
  new consoleMessage("AUTH", "LOGIN", login, 5).error(login);
  expect(lines()).toHaveLength(3);
  for (const line of lines()) {
    expect(line).toContain("x]\\n[32m [INFO][root");
    // The first character belongs to the line's own colour, and the stack frames bring their own
    // line breaks; both are taken out before the search for control characters.
    expect(line.slice(1).replace(/\n +at .*/g, "")).not.toMatch(/\p{Cc}/u);
  }
});

test("a developer's run names the caller", () => {
  vi.stubEnv("ENV_FILE", "develop");
  const log = new Log("APP", 5);
  // The name must come from the third frame: the private printing method and `info` or `warn` lie
  // between `write` and this function.
  function somewhere() {
    log.info("here");
    log.warn("there");
  }
  somewhere();
  for (const line of lines()) expect(line).toMatch(/ somewhere\(\d+\) \[time\]/);
});

test("a system message names its user and place", () => {
  const line = new consoleMessage("ACCESS", "INIT", "core", "4");
  line.debug("unseen");
  line.error("a", 1);
  expect(lines()).toEqual(["\u001b[31m [time][ERROR][core][ACCESS][INIT]   a,1"]);
});
