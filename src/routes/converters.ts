import type { Request } from "express";
import type { ConverterEntry } from "../core/deviceManager.ts";
import { isFireMode, lockedByFire } from "../core/fireModeLock.ts";
import { __ResponseAction } from "../core/global.ts";
import { Replacements } from "../core/replacements.ts";
import type { MessageKey } from "../core/systemLogMessage.ts";
import { getConverterState, LineType } from "../core/vantelTypes.ts";
import { models } from "../models/index.ts";
import { isOk } from "../utils/response.ts";
import {
  converterBody,
  converterChanges,
  creationRecord,
  isProxyKey,
  isReachable,
  portOf,
  withoutKeys,
} from "./devices/converterBody.ts";
import { deviceManager, pooledConverter } from "./devices/deviceManager.ts";
import { recordOf, text, whole } from "./frame/fields.ts";
import { memoryTable } from "./frame/memoryTable.ts";
import { idOf, loginOf } from "./frame/read.ts";
import { answerTo, labelled, reasonOf, route } from "./frame/route.ts";
import { createRouter } from "./frame/router.ts";

const CONVERTER_ROUTE = "CONVERTER_ROUTE";

export const router = createRouter();

/* The tables. */

export type ListedConverter = ReturnType<typeof converterRow>;

const sortable = new Map<unknown, (row: ListedConverter) => unknown>([
  ["id", ({ id }) => id],
  ["name", ({ name }) => name],
  ["serial", ({ info }) => info.serial],
  ["ip", ({ line }) => line.address],
  ["interface", ({ info }) => info.mode],
  ["status", ({ status }) => status],
  ["active", ({ state }) => state],
]);

router.get(
  "/converters",
  route(CONVERTER_ROUTE, "CONVERTERS_GET", "exceptions", (request) => {
    const rows = deviceManager(request).converter.getlist().map(converterRow);
    return { key: "CONVERTERS_GET_OK", data: memoryTable(rows, request.query, sortable) };
  }),
);

function converterRow({ info, props, line }: ConverterEntry) {
  const { num, client, port, type, address, authKey } = line;
  return {
    id: props.id,
    name: props.name,
    desc: props.desc,
    inSystem: props.inSystem,
    line: { num, client, port, type, address, authKeySet: Boolean(authKey) },
    info: {
      type: props.type,
      // The browser sends it back when it adds the converter: it has to be the device's, not its USB adapter's.
      serial: props.inSystem ? props.serial : (info.serial ?? props.serial),
      firmwareVersion: info.firmwareVersion,
      mode: info.mode ?? null,
    },
    props: { usbSerial: props.usbSerial ?? null },
    status: info.status,
    state: props.state,
    controllerQty: info.controllerQty,
  };
}

router.get(
  "/converters/inSystem",
  route(CONVERTER_ROUTE, "CONVERTERS_IN_SYSTEM_GET", "failures", async () => {
    const stored = await models.Converter.getInSystem();
    if (isOk(stored)) return { key: "CONVERTERS_GET_OK", data: stored.data };
    return answerTo(stored, { ERROR_NOT_FOUND: "CONVETERS_GET_ERROR_NOT_FOUND" }, [
      "CONVERTERS_GET_ERROR",
      labelled({ MESSAGE: stored.message }),
    ]);
  }),
);

/* One converter. */

router.post(
  "/converter",
  route(CONVERTER_ROUTE, "CONVERTER_ADD", "always", async (request) => {
    const body = recordOf(request.body, converterBody, "CONVERTER_ADD_ERROR_INVALID_DATA");
    const data = withoutKeys(request.body);
    const { type, address, port, authorizationKey } = body.line;
    if (type === LineType.PROXY && address === "error" && port === "error")
      return { key: registerKey(request, authorizationKey), data };
    const fields = creationRecord(request, body);
    if (!isReachable(fields)) return { key: "CONVERTER_ADD_ERROR_INVALID_DATA", data };

    const added = await deviceManager(request).createConverter(fields);
    const serial = { "CONVERTER S/N": body.info?.serial };
    if (isOk(added))
      return {
        key: "CONVERTER_ADD_OK",
        details: labelled(serial),
        data: { ...data, inSystem: true, id: added.data.id },
      };
    const answer = answerTo(
      added,
      {
        ERROR_ALREADY_ASSIGNED: [
          "CONVERTER_ADD_ERROR_ALREADY_ASSING",
          labelled({ ...serial, MESSAGE: added.message }),
        ],
      },
      ["CONVERTER_ADD_ERROR", labelled({ ...serial, ...reasonOf(added) })],
    );
    return { ...answer, data };
  }),
);

/** From now on the proxy server is asked for the converters that it holds under the key. */
function registerKey(request: Request, key: unknown): MessageKey {
  if (!isProxyKey(key)) return "CONVERTER_ADD_ERROR_INVALID_DATA";
  const { keysArr } = deviceManager(request).connectionSettings.proxy;
  const isNew = !keysArr.includes(key);
  if (isNew) keysArr.push(key);
  const outcome = isNew ? "AUTH_KEY_ADD_OK" : "AUTH_KEY_ADD_WARN";
  __ResponseAction.consoleLog(outcome, CONVERTER_ROUTE, "CONVERTER_ADD", loginOf(request));
  return "CONVERTER_ADD_OK";
}

router.put(
  "/converter/:id",
  route(CONVERTER_ROUTE, "CONVERTER_UPDATE", "always", async (request) => {
    const { body, params } = request;
    const { name, desc, line } = recordOf(body, converterChanges, "CONVERTER_UPDATE_ERROR_INVALID_DATA");
    const place = line.type === LineType.PROXY ? {} : { address: line.address ?? "", port: portOf(line) };
    const changes = { name, desc, connType: line.type, ...place };
    const updated = await deviceManager(request).updateConverter(idOf(params.id), changes);
    const id = { "CONVERTER ID": params.id };
    if (isOk(updated)) return { key: "CONVERTER_UPDATE_OK", details: labelled(id), data: withoutKeys(body) };
    return { key: "CONVERTER_UPDATE_ERROR", details: labelled({ ...id, ...reasonOf(updated) }) };
  }),
);

router.put(
  "/converter/:id/replace",
  route(CONVERTER_ROUTE, "CONTROLLER_REPLACE", "always", async (request) => {
    const { id } = recordOf(request.params, { id: whole }, "CONVERTER_REPLACE_ERROR_INVALID_DATA");
    const body = recordOf(request.body, converterBody, "CONVERTER_REPLACE_ERROR_INVALID_DATA");
    const fields = creationRecord(request, body);
    if (!isReachable(fields)) return { key: "CONVERTER_REPLACE_ERROR_INVALID_DATA" };
    return new Replacements(deviceManager(request), models).converter(id, fields);
  }),
);

router.post(
  "/converter/:id/state",
  route(CONVERTER_ROUTE, "CONVERTER_STATE_SET", "always", async (request) => {
    const { state } = recordOf(request.body, { state: text }, "CONVERTER_STATE_SET_ERROR_INVALID_DATA");
    const converter = pooledConverter(request, request.params.id);
    if (!converter) return { key: "CONVETER_GET_ERROR_NOT_FOUND" };
    const isNeeded = isFireMode(deviceManager(request)) || converter.hasOpenDoors;
    if (isNeeded && getConverterState(state) !== "ACTIVE") return lockedByFire("POST", request.path);
    const set = await converter.setState(state);
    if (!isOk(set)) return { key: "CONVERTER_STATE_SET_ERROR", details: labelled(reasonOf(set)) };
    const serial = labelled({ "CONVERTER S/N": converter.props.serial });
    return { key: "CONVERTER_STATE_SET_OK", details: serial, data: set.data };
  }),
);

router.delete(
  "/converter/:id",
  route(CONVERTER_ROUTE, "CONVERTER_DELETE", "always", async (request) => {
    const id = idOf(request.params.id);
    if (pooledConverter(request, id)?.hasOpenDoors) return lockedByFire("DELETE", request.path);
    const stored = await models.Converter.getProps(id);
    // The label has always been written so.
    const serial = { "CONVERETR S/N": isOk(stored) ? stored.data.serial : null };
    const deleted = await deviceManager(request).deleteConverter(id);
    return answerTo(deleted, { OK: ["CONVERTER_DELETE_OK", labelled(serial)] }, [
      "CONVERTER_DELETE_ERROR",
      labelled({ ...serial, ...reasonOf(deleted) }),
    ]);
  }),
);

/** Stores converters that don't exist, to try the lists out with. */
router.post(
  "/converter/default",
  route(CONVERTER_ROUTE, "CONVERTER_FILL_DEFAULT", "always", async ({ body }) => {
    const converters = { ip: text, port: whole, qty: whole };
    const { ip, port, qty } = recordOf(body, converters, "CONVERTER_DEFAULT_SET_ERROR");
    const filled = await models.Converter.fillDefault(ip, port, qty);
    return answerTo(filled, { OK: "CONVERTER_DEFAULT_SET_OK" }, [
      "CONVERTER_DEFAULT_SET_ERROR",
      labelled(reasonOf(filled)),
    ]);
  }),
);
