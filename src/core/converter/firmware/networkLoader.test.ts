import { expect, test } from "vitest";
import { type Frame, readFrame, replyFrame } from "../../../../simulator/frame.ts";
import type { VantelClient } from "../../vantelClient.ts";
import { firmwareExchangeK480WebTcp } from "./networkLoader.ts";

/** A loader that wants these blocks, one after the other, or says something else. It keeps what it was asked. */
function loaderSaying(...answers: (number | string)[]) {
  const blocks: number[] = [];
  const client = {
    props: {},
    reciveBuffer: null as Uint8Array | null,
    async write(data: Uint8Array) {
      const frame = readFrame(Buffer.from(data)) as Frame;
      blocks.push(frame.operation | (frame.address << 8));
      const answer = answers[blocks.length - 1];
      client.reciveBuffer = null;
      if (answer === undefined) return { status: "ERROR_TIMEOUT", message: "nothing" };
      const late = replyFrame({ ...frame, id: frame.id + 1, address: 9 }, Buffer.alloc(2));
      const reply =
        typeof answer === "string"
          ? Buffer.from(answer)
          : replyFrame({ ...frame, address: answer & 0xff }, Buffer.of(answer >> 8, 0));
      client.reciveBuffer = Buffer.concat([late, reply]);
      return { status: "OK", message: "", payload: client.reciveBuffer };
    },
  };
  return { client: client as unknown as VantelClient, blocks };
}

const FINISH = 0xffff;

test.each([
  [[1, 2, 3, 4, 0], [0, 1, 2, 3, FINISH], undefined],
  [[4, 0], [0, FINISH], undefined],
  [[0], [0], "неожиданный номер блока [0]"],
  [[1, 5], [0, 1], "неожиданный номер блока [5]"],
  [["BUSY\r", "\x02HH\r", 1, 4, 0], [0, 0, 0, 1, FINISH], undefined],
  [["NO\r", "NO\r", "NO\r"], [0, 0, 0], "текстовый ответ загрузчика [NO]"],
  [[1], [0, 1], "Конвертер не ответил на команду 0x1D (op [1]): nothing"],
])("a loader that says %o gets the blocks %o of a file of 300 bytes: %s", async (said, sent, refusal) => {
  const { client, blocks } = loaderSaying(...said);
  const loading = firmwareExchangeK480WebTcp(client, Buffer.alloc(300), () => {});
  if (refusal) await expect(loading).rejects.toMatchObject({ message: expect.stringContaining(refusal) });
  else await loading;
  expect(blocks).toEqual(sent);
});
