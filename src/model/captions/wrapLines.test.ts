import { expect, test } from "vitest";
import { wrapLines } from "./wrapLines.ts";

test.each([
  ["what  fits", "what  fits"],
  ["stopped out at breakeven", "stopped\nout at\nbreakeven"],
  ["one\ntwo three four", "one\ntwo three\nfour"],
  ["#daytradingcommunity yes", "#daytradi\nngcommu\nnity yes"],
  ["MOMENTUM", "MOMENT\nUM"],
  ["黄金の急騰です", "黄金の急騰で\nす"],
  ["123456 🏴‍☠️🏴‍☠️", "123456\n🏴‍☠️🏴‍☠️"],
  ["\u2068ربح كبير في الذهب\u2069", "\u2068ربح كبير\u2069\n\u2068في الذهب\u2069"],
])("%j in lines as wide as six Chinese letters", (text, wrapped) => {
  expect(wrapLines(text, 6)).toBe(wrapped);
});
