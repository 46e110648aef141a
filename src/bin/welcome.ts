import { SystemMessage } from "../core/systemLogMessage.ts";
import { models } from "../models/index.ts";

/**
 * Tells whoever has started the server where its pages are, apart from the lines of the log, and until somebody has
 * logged in, how to. A password that its owner has chosen is not shown: consoles are recorded.
 */
export async function welcome(address: string, hasOwnPassword: boolean): Promise<void> {
  const lines = [`${SystemMessage.START_ADDRESS.message} ${address}`];
  if (await models.User.awaitsFirstLogin()) {
    const password = hasOwnPassword ? "$ROOT_INITIAL_PASSWORD" : process.env.ROOT_INITIAL_PASSWORD;
    lines.push(`${SystemMessage.START_FIRST_LOGIN.message} root / ${password}`);
  }
  process.stdout.write(`\n${lines.map((line) => `  ${line}\n`).join("")}\n`);
}
