import { join } from "node:path";
import { expect, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { mergePartsOf } from "#model/editing/mergeRules.ts";
import { clipName, tradesAcross, tradesOf } from "#model/trades.ts";
import { ClipChanges } from "./clipChanges.ts";
import { ClipVault } from "./clipVault.ts";
import { ClipStore } from "./store/clipStore.ts";
import { rawClip, temporaryFolder } from "./testing/clips.ts";

test("a trade bears the ticker that was typed last for a clip of its own, in merged clips, too", async ({
  onTestFinished,
}) => {
  const folder = temporaryFolder(onTestFinished);
  const store = new ClipStore(join(folder, "library.json"));
  const clips = new ClipChanges(store, new ClipVault(join(folder, "Clips")));
  const later = { continuesClipId: "nq", closedAt: "2026-03-03T14:31:00.000Z" };
  const originals = [rawClip({ id: "nq" }), rawClip({ id: "nq again", ...later }), rawClip({ id: "es" })];
  const merge = { mergedAt: "", join: "copy" as const, parts: originals.flatMap(mergePartsOf) };
  for (const clip of [...originals, rawClip({ id: "merged", merge })]) await store.upsertClip(clip);

  let minute = 10;
  const type = (id: string, symbol: string) =>
    clips.apply(id, () => ({ symbol, symbolEditedAt: `2026-03-04T10:${minute++}:00.000Z` }));
  const tickersOf = (id: string) => tradesOf(store.getClip(id)!).map(({ symbol }) => symbol);
  await type("nq", "GC");
  await type("nq again", "NQ");
  expect(tickersOf("merged")).toEqual(["NQ", "ES1!"]);
  expect(store.getClip("merged")).toMatchObject({ symbol: "NQ", cloudSymbol: "ES1!" });
  expect(store.getClip("nq")).toMatchObject({ symbol: "NQ", cloudSymbol: "GC" });
  const inLibrary = () =>
    tradesAcross(store.getClips().filter(({ merge }) => !merge)).map(({ symbol }) => symbol);
  expect(inLibrary().sort()).toEqual(["ES1!", "NQ"]);

  await store.removeClip("nq again");
  await type("merged", "Monday");
  expect(tickersOf("merged")).toEqual(["NQ", "ES1!"]);
  expect(clipName(store.getClip("merged") as ClipRecord)).toBe("Monday");
  const [trade] = tradesAcross(store.getClips());
  expect(trade).toMatchObject({ id: "nq", symbol: "NQ" });
});
