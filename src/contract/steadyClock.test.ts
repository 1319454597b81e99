import { expect, test } from "vitest";
import { SteadyClock } from "./steadyClock.ts";

test("time goes on from where it was when the system's clock is set back, until the next session", () => {
  const system = [1000, 1010, 400, 430, 440, 2000];
  const clock = new SteadyClock(() => system.shift()!);
  expect([clock.now(), clock.now(), clock.now(), clock.now()]).toEqual([1000, 1010, 1010, 1040]);
  expect(new SteadyClock(() => 430, clock.now()).now()).toBe(1050);
  clock.restart();
  expect(clock.now()).toBe(2000);
});
