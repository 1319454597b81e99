import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { ClipChanges, ClipStore, ClipVault } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { mergePartsOf } from "#model/editing/mergeRules.ts";
import { clipName } from "#model/trades.ts";
import type { ClipMedia } from "../clipMedia.ts";
import type { ProjectStates } from "../cloud/projectStates.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { clipEditRequests } from "./clipEditRequests.ts";

function openLibrary() {
  const folder = temporaryFolder(onTestFinished);
  const store = new ClipStore(join(folder, "state.json"));
  return { store, clips: new ClipChanges(store, new ClipVault(join(folder, "Clips"))) };
}

test("a typed ticker names its trade in a merged clip, too, and one that is typed for that names it alone", async () => {
  const { store, clips } = openLibrary();
  const originals = [rawClip({ id: "nq", symbol: "NQ1!" }), rawClip({ id: "es" })];
  const merge = { mergedAt: "", join: "copy" as const, parts: originals.flatMap(mergePartsOf) };
  for (const clip of [...originals, rawClip({ id: "merged", symbol: "NQ1!", merge })])
    await store.upsertClip(clip);
  const projects = { compare() {} } as unknown as ProjectStates;
  const { setClipSymbol } = clipEditRequests(
    { store, clips } as Services,
    {} as PageEvents,
    {} as ClipMedia,
    projects,
    () => {},
  );
  const names = () => ["nq", "es", "merged"].map((id) => clipName(store.getClip(id)!));

  await setClipSymbol("nq", "MNQ");
  expect(names()).toEqual(["MNQ", "ES1!", "MNQ + ES1!"]);
  await setClipSymbol("merged", "MNQ");
  expect(names()).toEqual(["MNQ", "ES1!", "MNQ"]);
  await setClipSymbol("merged", "MONDAY");
  expect(names()).toEqual(["MNQ", "ES1!", "MONDAY"]);
});

test("a clip whose drive does not answer opens as the library knows it", async () => {
  const { store, clips } = openLibrary();
  await store.upsertClip(rawClip({ id: "nq" }));
  const media = { latest: () => new Promise(() => {}) } as unknown as ClipMedia;
  const projects = {} as ProjectStates;
  const { readClip } = clipEditRequests(
    { store, clips } as Services,
    {} as PageEvents,
    media,
    projects,
    () => {},
  );
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const clip = readClip("nq");
  await vi.advanceTimersByTimeAsync(2_000);
  expect(await clip).toMatchObject({ id: "nq" });
});
