/** Records as the device routes list them, with what a test wants to be different. */

export function converterRecord(id: number, fields: object = {}) {
  return {
    id,
    name: `Converter ${id}`,
    desc: "In the guard house",
    inSystem: true,
    line: { num: 1, type: "TCP", address: "192.168.10.20", port: 1000, client: "0.0.0.0", authKeySet: false },
    info: { type: "K480-WEB", serial: `${210 + id}`, firmwareVersion: "3.0.75", mode: "Advanced" },
    props: { usbSerial: null },
    status: "CONNECTED",
    state: "ACTIVE",
    controllerQty: 4,
    ...fields,
  };
}

export function controllerRecord(id: number, fields: object = {}) {
  return {
    id,
    converter: { id: 1, name: "Main gate", desc: "In the guard house", type: "K480-WEB", serial: "211" },
    idOnBus: id + 1,
    type: "W-2T Net",
    flags: { isWeigandMode: false },
    subFlags: { hasExtendedRequest: true, hasBlockMode: true },
    name: `Door ${id}`,
    desc: "",
    serial: `${4681 + id}`,
    status: "ONLINE",
    state: "ACTIVE",
    busy: null,
    inSystem: true,
    firmwareVersion: "3.7",
    time: { stamp: Date.UTC(2026, 2, 12, 10, 30, 5) },
    lastConnected: Date.UTC(2026, 2, 12, 10, 30, 5),
    eventQty: 12,
    cardsQty: 120,
    eventMemorySize: 512,
    cardsMemorySize: 488,
    errorMsg: "",
    modes: {
      blockMode: { code: 0, name: "NORMAL_MODE" },
      fireMode: false,
      securMode: 0,
      doorState: 0,
      doorBlock: 0,
      lockState: 0,
    },
    ...fields,
  };
}

export function tableOf(data: object[]) {
  return { recordsTotal: data.length, recordsFiltered: data.length, data };
}

/** In the envelope in which most routes answer. */
export function answer(data: unknown, messageCode = "DONE") {
  return { code: 200, messageCode, data };
}
