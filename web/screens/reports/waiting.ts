import { boxLoader, buttonLoader } from "../../runtime/busy.ts";
import { LatestAnswer } from "../../runtime/latest.ts";

const answers = new LatestAnswer();
let release = () => {};

/** The page shows one report or chart at a time. Nothing comes of an answer once another one has been asked for. */
export async function latest<T>(
  request: Promise<T>,
  button: HTMLElement,
  box: HTMLElement,
): Promise<T | undefined> {
  dropRequest();
  const isWanted = answers.open();
  const mark = (action: "start" | "stop") => {
    buttonLoader(button, action);
    boxLoader(box, action);
  };
  mark("start");
  release = () => mark("stop");
  const answer = await request;
  if (!isWanted()) return undefined;
  release();
  return answer;
}

export function dropRequest(): void {
  answers.end();
  release();
}
