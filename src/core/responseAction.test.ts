import { AsyncResource } from "node:async_hooks";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type LogEntry, ResponseActionClass, SMess } from "./responseAction.ts";
import { SystemMessage } from "./systemLogMessage.ts";

const filed: LogEntry[] = [];
const journal: LogEntry[] = [];
const EmployeeLog = { add: vi.fn(async () => {}) };
const IdentifierLog = { add: vi.fn(async () => {}) };
const front = new ResponseActionClass(
  { push: (entry) => filed.push(entry), pushToDb: (entry) => journal.push(entry) },
  { EmployeeLog, IdentifierLog },
);
front.init();
const props = { module: "DEPENDENCIES", subModule: "START_SYSTEM", user: "core" };

beforeEach(() => {
  filed.length = 0;
  journal.length = 0;
  vi.spyOn(console, "log").mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

test("a message takes over each outcome, and keeps its code where the outcome has none", () => {
  const message = front.makeByProps("DEFAULT_MESSAGE", { ...props, user: "" });
  expect(message).toMatchObject({ code: 500, facility: "ERROR", name: "DEFAULT_MESSAGE", user: "user" });
  message.assign(SystemMessage.SYSTEM_STATE_RUN);
  expect(message).toMatchObject({ code: 500, facility: "INFO", name: "SYSTEM_STATE_RUN" });
  message.assign(null).updateFacility(null);
  expect(message.facility).toBe("INFO");
  expect(() => front.makeByProps("NO_SUCH_KEY" as "ERROR", props)).toThrow("NO_SUCH_KEY Key doenst found.");
});

test("the three forms of a call write the same entry", () => {
  const message = front.makeByProps("PORT_IS_ALREADY_IS_USE", props);
  const entry = { ...props, messageKey: message.name, message: message.message, facility: "ERROR" };
  front.systemLog(message);
  front.systemLog(message.name, props);
  front.systemLog(message.name, props.module, props.subModule, props.user);
  SystemMessage[message.name as "ERROR"].log?.system(props.module, props.subModule, props.user);
  expect(journal).toEqual(Array(4).fill({ ...entry, ip: null }));
  front.consoleLog(message);
  expect(filed).toEqual([{ ...entry, ip: null }]);
});

test("a message's own facility wins over that of its key", () => {
  const message = front.makeByProps("REPORT_DATA_NOT_FOUND", props);
  message.updateFacility("ERROR");
  front.systemLog(message);
  front.consoleLog(message);
  expect([journal[0]?.facility, filed[0]?.facility]).toEqual(["ERROR", "ERROR"]);
});

test("an unknown key is reported and its message kept", () => {
  front.systemLog(new SMess({ name: "LOST" as "ERROR", message: "own text", facility: "WARN" }, props));
  expect(journal[0]).toMatchObject({ messageKey: "LOST", message: "own text", facility: "WARN" });
  expect(console.log).toHaveBeenCalledWith("%s", expect.stringContaining("KEY [LOST]"));
  front.consoleLog("LOST", "M", "S", "core");
  expect(filed[0]).toMatchObject({ facility: "UNKNOWN", message: "DEFAULT_MESSAGE" });
  expect(console.log).toHaveBeenLastCalledWith("%s", expect.stringContaining("UNKNOWN LOST"));
});

test("the console shows what the level of a module lets through, and the daily file all", () => {
  vi.stubEnv("ACCESS_GATE_WAY_LOG_LEVEL", "2");
  vi.stubEnv("EMPLOYEE_MANGEMENT_HANDLER_LOG_LEVEL", "2");
  for (const module of ["ACCESS_GATE_WAY", "EMPLOYEE_MANAGMENT", "APP"])
    front.consoleLog("BUILD_MAP_STATUS", module, "S", "core");
  vi.unstubAllEnvs();
  expect(console.log).toHaveBeenCalledExactlyOnceWith("%s", expect.stringContaining("[APP]"));
  expect(filed).toHaveLength(3);
});

test("each message carries the address of its own request, and after its end that of the latest", () => {
  const log = () => front.systemLog("OK_VALID_LINK", props);
  const first: { address: string | null } = { address: "10.0.0.1" };
  let later = log;
  front.serve(first, () => {
    later = AsyncResource.bind(log);
  });
  front.serve({ address: "10.0.0.2" }, log);
  later();
  first.address = null;
  later();
  log();
  expect(journal.map(({ ip }) => ip)).toEqual(["10.0.0.2", "10.0.0.1", "10.0.0.2", "10.0.0.2"]);
});

test("histories get null for an employee id of 0", () => {
  front.employeeLog("EMPLOYEE_ADD_OK", {}, "root", 0);
  front.identifierLog("IDENTIFIER_ADD_OK", {}, 5, "root", 0);
  expect(EmployeeLog.add).toHaveBeenCalledWith("EMPLOYEE_ADD_OK", {}, "root", null);
  expect(IdentifierLog.add).toHaveBeenCalledWith("IDENTIFIER_ADD_OK", {}, 5, "root", null);
});
