import { expect, test } from "vitest";
import { wrapLines } from "./wrapLines.ts";

test.each([
  ["what  fits", "what  fits"],
  ["stopped out at breakeven", "stopped\nout at\nbreakeven"],
  ["one\ntwo three four", "one\ntwo three\nfour"],
  ["#daytradingcommunity yes", "#daytradin\ngcommunity\nyes"],
  ["123456789 🏴‍☠️🏴‍☠️", "123456789\n🏴‍☠️🏴‍☠️"],
  ["\u2068ربح كبير في الذهب\u2069", "\u2068ربح كبير\u2069\n\u2068في الذهب\u2069"],
])("%j in lines of ten letters", (text, wrapped) => {
  expect(wrapLines(text, 10)).toBe(wrapped);
});
