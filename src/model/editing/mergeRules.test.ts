import { expect, test } from "vitest";
import type { ClipRecord } from "../clip.ts";
import { coalesceTimeline, formatMergeDuration, mergeEligibility, mergePartsOf } from "./mergeRules.ts";

const clip = (facts: Partial<ClipRecord>) =>
  ({ status: "raw", segments: [], ...facts }) as unknown as ClipRecord;
const inCloud = { cloudSource: { downloadState: "available" } } as unknown as Partial<ClipRecord>;

test.each<[string, Partial<ClipRecord>, string | undefined]>([
  [
    "one that renders, wherever it is",
    { status: "rendering", ...inCloud },
    "Wait for this clip to finish rendering",
  ],
  ["one in the cloud", inCloud, "Open this clip once to download its footage before merging"],
  ["a merge that failed", { status: "failed" }, "This clip has no footage on disk"],
  ["a failed export whose footage is there", { status: "failed", rawPath: "/preview.mp4" }, undefined],
])("merging %s", (_, facts, reason) => {
  expect(mergeEligibility(clip(facts))).toEqual(reason ? { ok: false, reason } : { ok: true });
});

test("stretches recorded within half a second of each other are one", () => {
  const stretch = (startedAt: number, endedAt: number) => ({
    startedAt,
    endedAt,
    durationSeconds: endedAt - startedAt,
  });
  expect(coalesceTimeline([stretch(10.5, 20), stretch(0, 10), stretch(20.6, 30)])).toEqual([
    { startedAt: 0, endedAt: 20, durationSeconds: 19.5 },
    stretch(20.6, 30),
  ]);
});

test("a downloaded recording without fragments began before its trade was opened", () => {
  const markers = [{ id: "in", type: "entry", offsetSeconds: 15, label: "Entry" }] as const;
  const [part] = mergePartsOf(
    clip({ openedAt: "1970-01-01T00:01:40.000Z", durationSeconds: 60, markers: [...markers] }),
  );
  expect(part!.timeline).toEqual([{ startedAt: 85, endedAt: 145, durationSeconds: 60 }]);
});

test("a recording whose fragments were deleted with its cloud copy keeps its holes in a merge", () => {
  const hole = { startedAt: 120, endedAt: 3720, missingSeconds: 3600, mediaOffsetSeconds: 20 };
  const [part] = mergePartsOf(clip({ durationSeconds: 60, holes: [hole] }));
  expect(part!.timeline).toEqual([
    { startedAt: 100, endedAt: 120, durationSeconds: 20 },
    { startedAt: 3720, endedAt: 3760, durationSeconds: 40 },
  ]);
});

test("lengths are written as clocks", () => {
  const lengths = [Number.NaN, -3, 59.4, 59.5, 3599.5, 3661, 90_061];
  expect(lengths.map(formatMergeDuration)).toEqual([
    "0:00",
    "0:00",
    "0:59",
    "1:00",
    "1:00:00",
    "1:01:01",
    "25:01:01",
  ]);
});
