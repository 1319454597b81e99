/*
 * Checks that a failed question for the machine's ID never makes a file look like another
 * computer's. Each start loads the module anew, because it keeps the first answer, even a failed
 * one.
 */
import { afterEach, expect, test, vi } from "vitest";

const { ask } = vi.hoisted(() => ({ ask: vi.fn() }));
vi.mock("node:child_process", () => ({ execFileSync: ask }));

afterEach(() => vi.unstubAllGlobals());

test("a computer whose system is too busy to tell which it is takes no file of its own for another's", async () => {
  // On darwin the ID comes from the mocked `execFileSync`; on Linux it would be read from a file.
  vi.stubGlobal("process", { ...process, platform: "darwin" });
  const started = async (answer: string | undefined) => {
    vi.resetModules();
    ask.mockImplementation(() => answer ?? expect.fail("timed out"));
    return import("./thisComputer.ts");
  };
  const [own, other] = ["1", "2"].map((digit) => `${digit.repeat(8)}-0000-0000-0000-000000000000`);
  const usual = (await started(own)).markOfWriter();
  const busy = await started(undefined);
  const during = busy.markOfWriter();
  expect(busy.isOfOtherComputer(usual)).toBe(false);
  const after = await started(own);
  expect([usual, during].map(after.isOfOtherComputer)).toEqual([false, false]);
  expect((await started(other)).isOfOtherComputer(usual)).toBe(true);
});
