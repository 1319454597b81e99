import { existsSync, mkdirSync, readdirSync, renameSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { mergePartsOf } from "#model/editing/mergeRules.ts";
import { clipName, tradesAcross, tradesOf } from "#model/trades.ts";
import { ClipChanges } from "./clipChanges.ts";
import { ClipVault } from "./clipVault.ts";
import { readSidecar } from "./sidecar.ts";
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

test.each([
  ["locked for a moment", (lists: string) => renameSync(lists, `${lists}.locked`)],
  ["damaged", (lists: string) => writeFileSync(lists, Buffer.alloc(statSync(lists).size))],
])(
  "a change keeps a clip's fragments and readings while the file that holds them is %s",
  async (_, spoil) => {
    const folder = temporaryFolder(onTestFinished);
    const directory = join(folder, "Clips", "a");
    mkdirSync(directory, { recursive: true });
    const path = join(directory, "1.m4s");
    const clip = rawClip({
      id: "a",
      segments: [{ path, initializationPath: path, startedAt: 0, endedAt: 10, durationSeconds: 10 }],
      pnlTimeline: [{ atSeconds: 1, pnl: 5, unit: "USD" }],
      vault: { directory, adoptedAt: "2026-01-01", fileCount: 1, sourceBytes: 1, cameraCopied: false },
    });
    const store = new ClipStore(join(folder, "velmora-state.json"));
    const clips = new ClipChanges(store, new ClipVault(join(folder, "Clips")));
    await store.upsertClip(clip);
    await clips.apply("a", () => ({ symbol: "NQ" }));

    const lists = readdirSync(folder).find((name) => name.endsWith(".lists"))!;
    spoil(join(folder, lists));
    await clips.apply("a", () => ({ symbol: "GC" }));
    expect(store.getClip("a")).toEqual({ ...clip, symbol: "GC" });
    expect((await readSidecar(directory))?.clip).toEqual({ ...clip, symbol: "GC" });
  },
);

test("late work on a deleted clip removes the folder that it has made, and not the one that was put back from the trash", async () => {
  const folder = temporaryFolder(onTestFinished);
  const store = new ClipStore(join(folder, "library.json"));
  const vault = new ClipVault(join(folder, "Clips"), {
    isDeleted: (id) => store.isClipDeleted(id),
    moveToTrash: async (path) => renameSync(path, join(folder, "trash")),
  });
  const clips = new ClipChanges(store, vault);
  const directory = vault.directoryFor("a");
  mkdirSync(directory, { recursive: true });
  const place = { directory, adoptedAt: "2026", fileCount: 0, sourceBytes: 0, cameraCopied: false };
  await store.upsertClip(rawClip({ id: "a", vault: place }));
  await clips.apply("a", () => ({ quantity: 7 }));
  await store.removeClip("a");
  await expect(clips.apply("a", () => ({}))).rejects.toThrow("no longer in the library");
  expect(await vault.remove("a")).toMatchObject({ leftTo: "trash" });

  mkdirSync(join(directory, "exports"), { recursive: true });
  await expect(clips.assertKept("a")).rejects.toThrow();
  expect(existsSync(directory)).toBe(false);
  renameSync(join(folder, "trash"), directory);
  await expect(clips.assertKept("a")).rejects.toThrow();
  expect(readdirSync(directory)).toEqual(["clip.json"]);
});
