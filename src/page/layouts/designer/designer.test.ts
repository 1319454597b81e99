import { expect, test } from "vitest";
import { toHex } from "./colorField.tsx";

test.each([
  [" #A1b2C3 ", "#A1b2C3"],
  ["#fb0", "#ffbb00"],
  ["tomato", undefined],
  ["#11223344", undefined],
  [undefined, undefined],
])("the swatch of %j shows %j", (text, hex) => {
  expect(toHex(text)).toBe(hex);
});
