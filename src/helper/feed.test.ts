/*
 * Feeds a `Feed` made-up pictures on a clock set by hand, and checks that wholly black ones are
 * neither returned nor recorded, whether transparent or opaque.
 */
import { expect, test } from "vitest";
import { Feed } from "./feed.ts";

const SIZE = { width: 64, height: 36 };
/**
 * On a little-endian machine the top byte of each pixel is its alpha, so 255 * 2 ** 24 gives the
 * bytes 0, 0, 0, 255.
 */
const black = (alpha: number) =>
  new Uint8Array(new Uint32Array(SIZE.width * SIZE.height).fill(alpha * 2 ** 24).buffer);
/** All but a letter is black. */
const DARK_CHART = black(255).fill(90, 4000, 4008);

test("behind a locked screen there is no chart to read or to record, but a dark chart is one", async () => {
  let now = 0;
  let pixels = DARK_CHART;
  const recorded: Uint8Array[] = [];
  const feed = new Feed(
    { name: () => "NQ1!", take: async () => ({ ...SIZE, pixels }) },
    { frame: ({ picture }) => recorded.push(picture.pixels), stall() {} },
    () => now,
  );
  const look = (shown: typeof pixels) => {
    // One second exceeds the allowed age of 0, forcing a new picture, and the 500 ms after which a
    // failure counts as a stall.
    now += 1000;
    pixels = shown;
    return feed.frame(0);
  };
  expect(await look(DARK_CHART)).toBeDefined();
  expect(await look(black(0))).toBeUndefined();
  expect(await look(black(255))).toBeUndefined();
  expect(feed.stall).toMatch(/locked/);
  expect(await look(DARK_CHART)).toBeDefined();
  expect(recorded).toEqual([DARK_CHART, DARK_CHART]);
});
