/*
 * Starts two services at once, the second asking for the port that the first holds.
 */
import { expect, test } from "vitest";
import { startService } from "./index.ts";

test("where its usual port is taken, the service answers at a free one", async () => {
  const first = await startService();
  const second = await startService({ apiPort: Number(new URL(first.state.origins.api).port) });
  const answers = [first, second].map(({ state }) => fetch(`${state.origins.api}/anything`));
  // Nothing serves this path, so a 404 from each shows that both are up and answering.
  expect((await Promise.all(answers)).map(({ status }) => status)).toEqual([404, 404]);
  expect(second.state.origins.api).not.toBe(first.state.origins.api);
  await Promise.all([first.stop(), second.stop()]);
});
