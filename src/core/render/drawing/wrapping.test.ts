/*
 * Checks that lines break by the font's share of the frame's height, and not by its rounded size
 * in pixels.
 */
import { expect, test } from "vitest";
import type { RenderRuntime } from "../programs/runtime.ts";
import type { SubtitleText } from "./subtitleDocument.ts";
import type { TextScene } from "./texts.ts";
import { wrapInside } from "./wrapping.ts";

test("a caption breaks at the same word in a small file, where its font gets whole pixels, and in a large one", async () => {
  const fontShare = 0.06;
  // At 50 of 100 measured pixels a letter, these 58 letters are 29 font sizes wide. Before margins
  // a frame holds 16 / 9 / 0.06, about 29.6, but 640 / 22 px gives only 29.1.
  const caption = `${"a".repeat(28)} ${"b".repeat(29)}`;
  const widthsOf = async (letters: string[]) => letters.map(() => 50);
  const linesAt = async (width: number, height: number) => {
    const runtime = { letterWidths: new Map() } as Partial<RenderRuntime> as RenderRuntime;
    const scene = { canvas: { width, height }, painter: { widthsOf } } as unknown as TextScene;
    const text = { fontSize: Math.round(fontShare * height), cues: [{ text: caption }] } as SubtitleText;
    return (await wrapInside(runtime, scene, text, fontShare)).cues[0]!.text.split("\n").length;
  };
  expect([await linesAt(640, 360), await linesAt(1920, 1080)]).toEqual([1, 1]);
});
