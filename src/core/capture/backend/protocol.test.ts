/*
 * Checks how the framer cuts a stream into lines, including its size limit, and that the strict
 * reader throws an Error for generated faulty lines.
 */
import { expect, test } from "vitest";
import { JsonLineFramer } from "./framer.ts";
import { readStrictly } from "./messages.ts";
import { brokenLine } from "./testing/brokenLines.ts";

test("lines are trimmed, blank ones dropped, split ones joined", () => {
  const framer = new JsonLineFramer();
  expect(framer.push("a\n\n   \nb\r\nlo")).toEqual(["a", "b"]);
  expect(framer.push("ng")).toEqual([]);
  expect(framer.push("er\nc")).toEqual(["longer"]);
  // Drops the unfinished "c"; without the reset the next line would be "cd".
  framer.reset();
  expect(framer.push("d\n")).toEqual(["d"]);
});

test("32 MiB without a line feed are held; one byte more resets the stream", () => {
  const framer = new JsonLineFramer();
  // "é" takes two bytes in UTF-8, so each half is 16 MiB and both make exactly 33,554,432 bytes. A
  // count of characters would reach only half of that.
  const half = "é".repeat(8 * 1024 * 1024);
  framer.push(half);
  expect(framer.push(half)).toEqual([]);
  expect(() => framer.push("x")).toThrow(
    "The native helper sent more than 33554432 bytes without a newline; the protocol stream was reset.",
  );
  expect(framer.push("next\n")).toEqual(["next"]);
});

test("the strict reader finds the fault in each of 100,000 broken lines", () => {
  const isAccepted = (line: string) => {
    try {
      readStrictly(line);
      return true;
    } catch (error) {
      // A thrown value that is no Error counts as accepted and so fails the test.
      return !(error instanceof Error);
    }
  };
  const lines = Array.from({ length: 100_000 }, (_, seed) => brokenLine(seed));
  expect(lines.filter(isAccepted)).toEqual([]);
});
