import { expect, test } from "vitest";
import { Surface } from "../picture/surface.ts";
import type { Text, TextReader } from "../text/textReader.ts";
import { priceReader, readScale } from "./priceScale.ts";

test("the labels tell the scale, and not a tag that has been pushed off its price", () => {
  const surface = new Surface({ width: 60, height: 480, pixels: new Uint8Array(60 * 480 * 4) });
  const texts = new Map<number, string>();
  const textAt = (top: number, text: string, ground = 0) => {
    texts.set(top, text);
    return { left: 10, right: 42, top, bottom: top + 11, ground };
  };
  const prices = [textAt(79, "71.80"), textAt(141, "71.60"), textAt(204, "71.40"), textAt(393, "70.80")];
  const labels = [...prices, textAt(460, "1000.00")];
  const tags = [textAt(355, "70.93", 0xff6229), textAt(263, "71.22", 0x0098ff)];
  const read = (_: Surface, { top }: { top: number }): Text => ({
    text: texts.get(top)!,
    confidence: 1,
    isSure: true,
    middle: top + 5.2,
  });
  const page = {
    surface,
    phrases: [],
    reader: { read } as unknown as TextReader,
    priceOf: priceReader("CL1!"),
  };
  expect(readScale(labels, tags, page, 1.87)?.yOf(70.93)).toBeCloseTo(358.3, 0);
});
