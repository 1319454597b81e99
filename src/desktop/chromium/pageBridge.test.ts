/*
 * Sends one object through `pack`, JSON and `unpack` and expects an equal one back.
 */
import { expect, test } from "vitest";
import { pack, unpack } from "./pageBridge.ts";

test("every value arrives as it was sent", () => {
  // The 100,000 bytes take four of `pack`'s 0x8000-byte chunks, and `part` starts at offset 1 of
  // its buffer.
  const sent = {
    text: "☂ \u2028",
    numbers: [1.5, -0.25, Number.NaN, Number.POSITIVE_INFINITY],
    absent: [undefined, null],
    bytes: Uint8Array.from({ length: 100_000 }, (_, index) => index % 256),
    part: new Uint8Array([1, 2, 3, 4]).subarray(1, 3),
    at: new Date(1234),
    record: { $: "bytes", value: "not bytes" },
  };
  expect(unpack(JSON.parse(JSON.stringify(pack(sent))))).toEqual(sent);
  expect(() => pack({ listener: () => {} })).toThrow("cannot be sent");
});
