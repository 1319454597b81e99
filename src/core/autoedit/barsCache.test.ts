import { mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { BarsCache, barsWindow, MARKET_FOLDER, type MarketBars } from "./barsCache.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "velmora-bars-"));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const query = barsWindow("CME_MINI:ES1!", { firstStartedAt: 1000, lastEndedAt: 1060 });
const document: MarketBars = {
  symbol: "ES",
  ticker: "ESH6",
  timespan: "second",
  kind: "futures",
  bars: [{ t: 1_000_000, o: 1, h: 2, l: 1, c: 2 }],
};

/** A cache as it is after a start, with nothing but its files. Its market data service gives these answers in turn. */
function cacheWith(...answers: unknown[]) {
  const cache = new BarsCache({
    directoryFor: (clipId) => join(folder, clipId),
    fetch: async () => {
      if (answers.length === 0) throw new Error("nobody answers");
      return answers.shift();
    },
  });
  return () => cache.bars("clip", query);
}

test("bars are asked for once, also after a restart, until their file is spoilt", async () => {
  const ask = cacheWith(document);
  expect(await Promise.all([ask(), ask()])).toEqual([document, document]);
  expect(await ask()).toEqual(document);
  expect(await cacheWith()()).toEqual(document);

  const [name] = readdirSync(join(folder, "clip", MARKET_FOLDER));
  expect(name).toBe("CME_MINI_ES1_-second-1000000-1060000.json");
  writeFileSync(join(folder, "clip", MARKET_FOLDER, name!), '{"bars":[]}');
  await expect(cacheWith()()).rejects.toThrow("nobody answers");
  expect(await cacheWith(document)()).toEqual(document);
});

test.each([
  ["no document", "down for maintenance"],
  ["a list of empty bars", { ...document, bars: [null] }],
  [
    "a document that ends over a minute before the recording",
    { ...document, bars: [{ ...document.bars[0]!, t: 998_000 }] },
  ],
])("%s is refused and asked for again", async (_, answer) => {
  const ask = cacheWith(answer, document);
  await expect(ask()).rejects.toThrow("The market data");
  expect(await ask()).toEqual(document);
});

test("up to three hours come by the second, longer recordings by the minute", () => {
  const timespan = (seconds: number) =>
    barsWindow("ES", { firstStartedAt: 0, lastEndedAt: seconds }).timespan;
  expect([10_800, 10_800.001].map(timespan)).toEqual(["second", "minute"]);
});
