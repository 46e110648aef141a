import { TestServer } from "../test/support/server.ts";
import { type Figure, median } from "./figure.ts";
import { timeOf } from "./support/timing.ts";

const ROUNDS = 1000;

/** What the login and the role check add to a request. One page asks four times a second. */
export default async function measure(): Promise<Figure[]> {
  const server = await TestServer.start();
  try {
    const root = await server.asRoot();
    const stranger = server.browser();
    const known: number[] = [];
    const anonymous: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      anonymous.push(await timeOf(() => stranger.get("/version")));
      known.push(await timeOf(() => root.get("/user")));
    }
    const value = median(known) / median(anonymous);
    return [{ name: "GET /user with a login", value, limit: 4, unit: "times GET /version without one" }];
  } finally {
    await server.remove();
  }
}
