import { expect, test } from "vitest";
import { isNewClip, signedIn, signedOut } from "./newClips.ts";

const at = (hour: number) => new Date(Date.UTC(2026, 2, 2, hour)).toISOString();
const trade = (from: number, to: number) => ({ openedAt: at(from), closedAt: at(to) });

/** Ada is signed in from 8 to 10 and from 16 on, Bob from 12 to 14. */
const ada = signedOut(signedIn([], "ada", at(8)), at(10));
const bob = signedOut(signedIn(ada, "bob", at(12)), at(14));
const signIns = signedIn(bob, "ada", at(16));

test.each([
  ["before the “on”", trade(7, 8), false],
  ["across the “on”", trade(8, 9.5), true],
  ["while nobody was signed in", trade(10.5, 11), true],
  ["while another account was", trade(12.5, 13), false],
  ["when another account signed in", trade(11, 13), false],
  ["after that one has signed out", trade(14.5, 15), true],
  ["by somebody else, whose folder was put here", { ...trade(17, 18), isFound: true as const }, false],
])("a trade that was recorded %s is new: %s", (_, clip, isNew) => {
  expect(isNewClip(clip, "ada", at(9), signIns)).toBe(isNew);
});

test("a merged clip is new if all of its trades are, and what is no longer known counts as another's", () => {
  const merged = (...parts: object[]) => ({ ...trade(17, 18), merge: { parts } }) as never;
  expect(isNewClip(merged(trade(17, 18), trade(10.5, 11)), "ada", at(9), signIns)).toBe(true);
  expect(isNewClip(merged(trade(17, 18), trade(7, 8)), "ada", at(9), signIns)).toBe(false);
  let long = signIns;
  for (let hour = 20; hour < 400; hour++) long = signedIn(long, hour % 2 ? "ada" : "bob", at(hour));
  expect(long.length).toBeLessThanOrEqual(100);
  expect(isNewClip(trade(13, 13.5), "ada", at(9), long)).toBe(false);
});
