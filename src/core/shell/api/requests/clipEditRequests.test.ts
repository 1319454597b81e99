import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { ClipChanges, ClipStore, ClipVault } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import type { ClipRecord, ExportOutcome } from "#model/clip.ts";
import { mergePartsOf } from "#model/editing/mergeRules.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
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

test("one look counts for all videos that waited for it alone", async () => {
  const { store, clips } = openLibrary();
  const [starter] = BUILT_IN_LAYOUTS;
  const [chart, camera] = starter!.elements;
  const overChart = { ...chart!, rect: { x: 0, y: 0, width: 1, height: 1 } };
  const layout = { ...starter!, id: "mine", elements: [overChart, camera!] };
  const layouts = { getLayout: (id: string) => (id === layout.id ? layout : undefined) };
  const [window, smaller] = [900, 700].map((height) => [{ width: 1600, height }]);
  const exported = {
    ...{ windowSizes: window, region: { x: 0, y: 0, width: 0.9, height: 1 } },
    ...{ status: "ready" as const, awaitsLook: true },
    lastExport: { layoutId: layout.id, madeFrom: { layout: layout.updatedAt } } as ExportOutcome,
  };
  const videos: Record<string, Partial<ClipRecord>> = {
    looked: {},
    alike: {},
    "in another window": { windowSizes: smaller },
    "of another part": { region: { x: 0.1, y: 0, width: 0.9, height: 1 } },
    "through an earlier design": {
      lastExport: { layoutId: layout.id, madeFrom: { layout: "2025" } } as ExportOutcome,
    },
  };
  for (const [id, facts] of Object.entries(videos))
    await store.upsertClip(rawClip({ id, ...exported, ...facts }));
  const { noteLook } = clipEditRequests(
    { store, clips, layouts } as unknown as Services,
    {} as PageEvents,
    {} as ClipMedia,
    {} as ProjectStates,
    () => {},
  );
  await noteLook("looked");
  const waiting = store.getClips().filter(({ awaitsLook }) => awaitsLook);
  expect(waiting.map(({ id }) => id).sort()).toEqual(Object.keys(videos).slice(2).sort());
});
