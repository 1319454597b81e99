/*
 * Checks that welcomeStep returns a usable slide index for fractions, moves beyond either end, NaN
 * and an empty list.
 */
import { expect, test } from "vitest";
import { welcomeStep } from "./slides.ts";

// Columns: name, current, requested, number of slides, expected.
test.each([
  ["a fraction is cut off", 2, 3.9, 5, 3],
  ["before the first stays on the first", 2, -4, 5, 0],
  ["past the last stays on the last", 4, 5, 5, 4],
  ["no number keeps the slide", 2, Number.NaN, 5, 2],
  ["without slides there is only 0", 2, 1, 0, 0],
])("%s", (_, current, requested, slides, expected) => {
  expect(welcomeStep(current, requested, slides)).toBe(expected);
});
