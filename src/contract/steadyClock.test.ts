import { expect, test } from "vitest";
import { SteadyClock } from "./steadyClock.ts";

test.each([-3_600_000, 3_600_000])(
  "time passes as it does although the system's clock is set by %i ms",
  (change) => {
    let [passed, error] = [500, 0];
    const running = () => passed;
    const system = () => 1000 + passed + error;
    const clock = new SteadyClock(running, system);
    expect(clock.now()).toBe(1500);
    error = change;
    passed += 10.4;
    expect(clock.now()).toBe(1510);
    expect(new SteadyClock(running, system, clock.now()).now(), "the helper's").toBe(1510);
    clock.restart();
    expect(clock.now(), "the next session").toBe(1510 + change);
  },
);
