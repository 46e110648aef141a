import type { BasicResponse } from "../../../utils/response.ts";
import { refusal } from "../../firmwareRefusal.ts";
import { nextId } from "../../lineRequest.ts";
import type { VantelClient } from "../../vantelClient.ts";
import { buildFirmwareTcpPacket, firmwareTcpReplyBlockNo } from "../../vantelProtocol.ts";

const DEF_FIRMWARE_TCP_BLOCK_SIZE = 128;
const DEF_FIRMWARE_TCP_EXCHANGE_TIMEOUT_MS = 2500;
const DEF_FIRMWARE_MAX_BLOCK_LOOPS = 4096;
const MOST_TRIES = 3;

/** What stands in the place of a block's number. */
const BEGIN = 0;
const FINISH = 0xffff;
const NO_BLOCK = Uint8Array.of(0, 0);

/** Throws why this loader can't take the file. Only two major versions of the firmware have it. */
export function checkNetworkLoader({ length }: Buffer, version = ""): void {
  const major = Number.parseInt(/\d+/.exec(version)?.[0] ?? "", 10);
  if (Number.isNaN(major))
    throw refusal(
      "Не удалось определить версию прошивки конвертера - обновите краткое описание и повторите",
      "UNKNOWN_VERSION",
    );
  if (major >= 4)
    throw refusal(
      "Начиная с версии прошивки 4 обновление выполняется через веб-интерфейс конвертера",
      "BY_WEB_PAGE",
      { TYPE: "K480-WEB" },
    );
  if (major < 2)
    throw refusal(
      "Версия прошивки ниже 2.0 не поддерживает обновление по TCP, обновите прошивку вручную (Miravo: 'Обновите прошивку вручную')",
      "OLD_VERSION",
    );
  if (blocksOf(length) > DEF_FIRMWARE_MAX_BLOCK_LOOPS)
    throw refusal(`Файл прошивки слишком велик для загрузчика [${length}]`, "TOO_LARGE");
  // Its frames need two bytes at least.
  if (length % DEF_FIRMWARE_TCP_BLOCK_SIZE === 1)
    throw refusal("Неверный формат файла прошивки (последний блок из одного байта)", "WRONG_FORMAT");
}

/**
 * Gives a converter on the network its new firmware: the whole file, in blocks that are counted from 1. Each answer of
 * the loader names the block that it wants next, and one behind the last ends it.
 */
export async function firmwareExchangeK480WebTcp(
  client: VantelClient,
  file: Buffer,
  onProgress: (percent: number) => void,
): Promise<void> {
  const total = blocksOf(file.length);
  let wanted = await firmwareTcpExchange(client, BEGIN, NO_BLOCK);
  for (let loops = 0; wanted !== total + 1; loops++) {
    if (wanted < 1 || wanted > total)
      throw refusal(`Загрузчик сообщил неожиданный номер блока [${wanted}], обмен прерван`);
    if (loops === DEF_FIRMWARE_MAX_BLOCK_LOOPS)
      throw refusal("Превышено число запросов блока - обмен с загрузчиком прерван");
    const end = Math.min(wanted * DEF_FIRMWARE_TCP_BLOCK_SIZE, file.length);
    const block = file.subarray((wanted - 1) * DEF_FIRMWARE_TCP_BLOCK_SIZE, end);
    wanted = await firmwareTcpExchange(client, wanted, block);
    onProgress(Math.floor((end * 100) / file.length));
  }
  // Nothing answers any more: the converter starts anew.
  const finish = packetOf(client, FINISH, NO_BLOCK);
  const sent = await client.write(finish.bytes, false);
  if (sent.status !== "OK") throw unanswered(FINISH, sent.message);
  onProgress(100);
}

/** Gives the number of the block that the loader wants next. A frame that comes twice does no harm. */
async function firmwareTcpExchange(
  client: VantelClient,
  number: number,
  payload: Uint8Array,
): Promise<number> {
  const { id, bytes } = packetOf(client, number, payload);
  const findReply = (received: Uint8Array) =>
    firmwareTcpReplyBlockNo(received, id) === undefined ? undefined : received;
  let reason = "";
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    const reply = await client.write(bytes, true, DEF_FIRMWARE_TCP_EXCHANGE_TIMEOUT_MS, findReply);
    if (reply.status !== "OK" && !client.reciveBuffer) throw unanswered(number, reply.message);
    const answer = firmwareTcpReplyBlockNo(client.reciveBuffer ?? new Uint8Array(), id);
    if (typeof answer === "number") return answer;
    reason = answer
      ? `текстовый ответ загрузчика [${answer}]`
      : "ответ загрузчика с ожидаемым packet id не найден";
  }
  const command = `команду 0x1D (op [${number & 0xff}])`;
  throw refusal(`Загрузчик не ответил корректно на ${command}: ${reason}`);
}

function packetOf(client: VantelClient, number: number, payload: Uint8Array) {
  const id = nextId(client);
  return { id, bytes: buildFirmwareTcpPacket(number & 0xff, number >> 8, payload, id) };
}

function unanswered(number: number, message: string): BasicResponse<never> {
  return refusal(`Конвертер не ответил на команду 0x1D (op [${number & 0xff}]): ${message}`);
}

function blocksOf(length: number): number {
  return Math.ceil(length / DEF_FIRMWARE_TCP_BLOCK_SIZE);
}
