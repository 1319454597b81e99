import { expect, test } from "vitest";
import { shortcutKey } from "./keyboard.ts";

test.each([
  ["Z", "KeyZ", "z"],
  ["я", "KeyZ", "z"],
  ["ئ", "KeyZ", "z"],
  // German, whose Z and Y have changed places, and French, with an A where others have a Q.
  ["z", "KeyY", "z"],
  ["a", "KeyQ", "a"],
  ["ö", "Semicolon", "ö"],
  ["ArrowLeft", "ArrowLeft", "arrowleft"],
])("%s on %s is the shortcut %s", (key, code, shortcut) => {
  expect(shortcutKey({ key, code })).toBe(shortcut);
});
