import { setTimeout as delay } from "node:timers/promises";
import { type BasicResponse, isOk, unwrap } from "../../../utils/response.ts";
import type { ConvertorClass } from "../../converterClass.ts";
import { dataAreaOf } from "../../firmwareFile.ts";
import { refusal } from "../../firmwareRefusal.ts";
import type { VantelClient } from "../../vantelClient.ts";
import { checkConverterFile } from "./converterFile.ts";
import { checkNetworkLoader, firmwareExchangeK480WebTcp } from "./networkLoader.ts";
import { loadOverSerial } from "./serialLoader.ts";
import { FirmwareUpdate } from "./update.ts";

/* In milliseconds. A loader misses what comes while its converter still answers something else. */
const DEF_FIRMWARE_REOPEN_MS = 1000;
const DEF_FIRMWARE_PROG_IDLE_MS = 1500;
const DEF_FIRMWARE_TCP_IDLE_SETTLE_MS = 3000;

const DEF_FIRMWARE_RESTART_MS = 3000;
const DEF_FIRMWARE_TCP_RESTART_MS = 12_000;

/** For the last frame, which a line that closes could lose. No device starts in less. */
const FAREWELL_MS = 1000;

/** Gives a converter new firmware. How it goes, or why it doesn't, also shows in the progress of the update. */
export function updateFirmware(converter: ConvertorClass, file: Buffer): Promise<BasicResponse> {
  const { info, line } = converter;
  const isSerial = line.type === "SERIAL";
  const update = new FirmwareUpdate(converter, "CONVERTER");
  const check = () => {
    update.checkLine(file, `Обновление прошивки невозможно на линии типа [${line.type}]`);
    if (!isSerial) checkNetworkLoader(file, info.firmwareVersion);
    const dataArea = unwrap(dataAreaOf(file));
    checkConverterFile(file, info.type);
    return dataArea;
  };
  return update.run(check, async (dataArea) => {
    const restart = isSerial ? DEF_FIRMWARE_RESTART_MS : DEF_FIRMWARE_TCP_RESTART_MS;
    const onProgress = (percent: number) => update.progress(percent);
    try {
      const client = await openForLoader(converter, update);
      if (isSerial) await loadOverSerial(client, file, dataArea, onProgress);
      else await firmwareExchangeK480WebTcp(client, file, onProgress);
      converter.firmwareVersionSyncDb = true;
      await delay(FAREWELL_MS);
      // One that dials in does so by itself, and tells its version then.
      if (line.type === "SERVER") return undefined;
      await converter.reinitClient();
      if (!(await update.restart(restart))) return undefined;
      const reading = readVersion(converter, update);
      return (await update.ends(reading)) ? await reading : undefined;
    } finally {
      await converter.client?.close();
      converter.reconnection.awaitStart(restart);
    }
  });
}

/** A loader listens only on a line that was opened afresh, or has been quiet for a while. */
async function openForLoader(converter: ConvertorClass, update: FirmwareUpdate): Promise<VantelClient> {
  if (converter.line.type === "SERVER") await update.pause(DEF_FIRMWARE_TCP_IDLE_SETTLE_MS);
  else {
    await converter.reinitClient();
    await update.pause(DEF_FIRMWARE_REOPEN_MS);
    const started = await converter.client?.start();
    if (started?.status !== "OK") {
      const reason = started?.message ?? null;
      throw refusal(`Не удалось заново открыть линию перед прошивкой: ${reason}`);
    }
    await update.pause(DEF_FIRMWARE_PROG_IDLE_MS);
  }
  if (!converter.client) throw refusal("У конвертера нет линии", "NO_LINE");
  return converter.client;
}

async function readVersion(converter: ConvertorClass, update: FirmwareUpdate): Promise<string | undefined> {
  const read = await converter.assaignClient();
  if (!isOk(read) || !read.data.firmwareVersion) return update.missVersion(read);
  await converter.learn(read.data);
  return read.data.firmwareVersion;
}
