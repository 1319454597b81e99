import { expect, test } from "vitest";
import { readCaption } from "#model/captions/variables.ts";
import type { ClipRecord, ClipUserEdit } from "#model/clip.ts";
import { showsMore } from "#model/exporting/uncovered.ts";
import { FULL_SOURCE, type Rect } from "#model/geometry.ts";
import { withTickerOf } from "#model/trades.ts";
import { type MergePlanInput, planMergedClip } from "./mergedClip.ts";

const clip = (symbol: string, facts: Partial<ClipRecord> = {}): ClipRecord => ({
  id: symbol,
  symbol,
  side: "long",
  quantity: 1,
  openedAt: "2026-01-02T10:00:00.000Z",
  closedAt: "2026-01-02T10:01:00.000Z",
  durationSeconds: 30,
  segments: [],
  hasGaps: false,
  template: "clean",
  markers: [],
  status: "raw",
  ...facts,
});

const merge = (
  sources: [ClipRecord, seconds: number][],
  joinedSeconds: number,
  join: "copy" | "normalized" = "copy",
  camera?: MergePlanInput["camera"],
): ClipRecord => {
  const input: MergePlanInput = {
    id: "merged",
    directory: "/clips/merged",
    parts: sources.map(([source, durationSeconds]) => ({
      clip: source,
      probe: { durationSeconds, picture: source.recordedSize },
    })),
    joined: {
      path: "/clips/merged/preview.mp4",
      probe: { durationSeconds: joinedSeconds, width: 160, height: 90 },
      join,
      sourceBytes: 1,
    },
    ...(camera && { camera }),
    now: "2026-01-03T10:00:00.000Z",
    warnings: [],
  };
  return planMergedClip(input);
};
const partsOf = ({ merge: info }: ClipRecord) =>
  info!.parts.map(({ offsetSeconds, durationSeconds }) => [offsetSeconds, durationSeconds]);

test("parts lie where their footage was measured, and end with the joined recording", () => {
  const merged = merge(
    [
      [clip("ES"), 30],
      [clip("NQ"), 45.5],
    ],
    75.4,
  );
  expect(partsOf(merged)).toEqual([
    [0, 30],
    [30, 45.4],
  ]);
  // A merge of a merged clip shares its measured length among the trades in it.
  expect(
    partsOf(
      merge(
        [
          [merged, 37.7],
          [clip("CL"), 10],
        ],
        47.7,
      ),
    ),
  ).toEqual([
    [0, 15],
    [15, 22.7],
    [37.7, 10],
  ]);
  expect(() =>
    merge(
      [
        [clip("ES"), 30],
        [clip("NQ"), 45.5],
      ],
      74,
    ),
  ).toThrow(
    "The joined recording is 74.00 s long but the clips add up to 75.50 s, so footage is missing from it",
  );
});

test("a region stays as it was placed, and is found where a joined picture of another shape shows it", () => {
  const source = { x: 0.5, y: 0.5, width: 0.5, height: 0.005 };
  const style = { cornerRadius: 0, shadow: false, borderColor: "transparent", borderWidth: 0 };
  const placed = {
    id: "region",
    trackId: "row",
    startSeconds: 0,
    endSeconds: 30,
    source,
    frame: source,
    style,
  };
  const plan = { sourceDurationSeconds: 30, estimatedDurationSeconds: 30, segments: [], overlays: [] };
  const userEdit = { ...plan, elements: [{ kind: "region" as const, ...placed }], updatedAt: "" };
  const narrow = clip("ES", { userEdit, recordedSize: { width: 80, height: 90 } });
  const inOwn = { template: "clean", aspect: undefined } as const;
  const whole = {
    recordedSize: { width: 160, height: 90 },
    userEdit: { ...userEdit, aspect: "9:16" as const },
  };
  const once = merge(
    [
      [narrow, 30],
      [clip("NQ", whole), 30],
    ],
    60,
    "normalized",
  );
  const recording = { x: 0.25, y: 0, width: 0.5, height: 1 };
  expect(once.userEdit!.elements).toMatchObject([
    { source, frame: source, pickedIn: { ...inOwn, recording }, placedIn: { ...inOwn, recording } },
    { source, frame: source, pickedIn: { template: "clean", aspect: "9:16" } },
  ]);
  const inTallOne = merge(
    [
      [{ ...once, recordedSize: { width: 90, height: 90 } }, 60],
      [clip("CL"), 30],
    ],
    90,
  );
  expect(inTallOne.userEdit!.elements![0]).toMatchObject({
    pickedIn: { recording: { x: 0.359375, y: 0, width: 0.28125, height: 1 } },
  });
});

test("plans, texts and samples move with their trade", () => {
  const fast = { start: 0, end: 20, speed: 16, kind: "quiet" } as const;
  const edit: ClipUserEdit = {
    sourceDurationSeconds: 30,
    estimatedDurationSeconds: 1.25,
    segments: [fast],
    overlays: [],
    tracks: [{ id: "texts", kind: "element", name: "Texts" }],
    elements: [
      {
        kind: "text",
        id: "caption",
        trackId: "texts",
        startSeconds: 25,
        endSeconds: 99,
        content: "{Symbol} {pnl} {upnl} {price}",
        style: {
          color: "#fff",
          backgroundColor: "#000",
          fontFamily: "Inter",
          fontWeight: "bold",
          fontSize: 0.05,
        },
        position: { x: 0.5, y: 0.9 },
      },
    ],
    updatedAt: "2026-01-02T11:00:00.000Z",
  };
  const second = clip("NQ", {
    pnl: 250,
    pnlUnit: "USD",
    markers: [0, 30].map((offsetSeconds) => ({
      id: `at-${offsetSeconds}`,
      type: "add",
      offsetSeconds,
      label: "",
    })),
    autoEdit: { sourceDurationSeconds: 30, estimatedDurationSeconds: 1.25, segments: [fast] },
    userEdit: edit,
  });
  const merged = merge(
    [
      [clip("ES", { pnl: 3, pnlUnit: "TICKS" }), 30],
      [second, 30],
    ],
    60,
  );

  expect(merged.pnl).toBeUndefined();
  expect(merged.markers.map(({ id, offsetSeconds }) => [id, offsetSeconds])).toEqual([["p1-at-0", 30]]);
  expect(merged.autoEdit!.segments.map(({ start, end, speed }) => [start, end, speed])).toEqual([
    [0, 30, 1],
    [30, 50, 12],
  ]);
  expect(merged.merge!.warnings).toEqual(["NQ: automatic plan speed capped at 12x"]);
  expect(merged.userEdit!.segments.at(-1)!.speed).toBe(16);
  expect(merged.userEdit!.overlays).toMatchObject([
    {
      id: "p1-caption",
      text: "{Symbol} {pnl} {upnl} {price}",
      startSeconds: 55,
      endSeconds: 60,
      position: "bottom",
    },
  ]);
});

test("a common crop stays only where the picture was copied", () => {
  const region = { x: 0.1, y: 0, width: 0.5, height: 1 };
  const sources: [ClipRecord, number][] = [
    [clip("ES", { region }), 30],
    [clip("NQ", { region: { ...region, x: 0.1005 } }), 30],
  ];
  expect(merge(sources, 60).region).toEqual(region);
  expect(merge(sources, 60, "normalized").region).toBeUndefined();
});

test("two recordings of one position have the result of the later one", () => {
  const first = clip("ES", { pnl: 50, pnlUnit: "USD" });
  const second = clip("ES again", {
    pnl: 80,
    pnlUnit: "USD",
    closedAt: "2026-01-02T11:00:00.000Z",
    continuesClipId: first.id,
  });
  const other = clip("NQ", { pnl: 5, pnlUnit: "USD" });
  const mergeAll = (...sources: ClipRecord[]) =>
    merge(
      sources.map((source) => [source, source.durationSeconds]),
      sources.reduce((total, source) => total + source.durationSeconds, 0),
    );
  expect(mergeAll(first, second, other).pnl).toBe(85);
  expect(mergeAll(mergeAll(first, other), second).pnl).toBe(85);
  expect(mergeAll(mergeAll(first, second), other).pnl).toBe(85);
});

test("a merged clip that is merged again keeps its trade's corrected ticker, which its texts read, too", () => {
  const facts = { pnlUnit: "USD", side: "short" } as const;
  const misread = merge(
    [
      [clip("N0", { pnl: 5, pnlUnit: "USD" }), 30],
      [clip("GC", { pnl: 10, ...facts }), 30],
    ],
    60,
  );
  const caption = (startSeconds: number) => ({
    kind: "text" as const,
    id: `at-${startSeconds}`,
    trackId: "texts",
    startSeconds,
    endSeconds: startSeconds + 5,
    content: "{symbol} {side} {pnl}",
    style: {
      color: "#fff",
      backgroundColor: "#000",
      fontFamily: "Inter",
      fontWeight: "bold" as const,
      fontSize: 0.05,
    },
    position: { x: 0.5, y: 0.9 },
  });
  const userEdit = { ...misread.userEdit!, elements: [caption(5), caption(40)] };
  const corrected = { ...clip("N0"), symbol: "NQ", symbolEditedAt: "2026-03-02T16:00:00.000Z" };
  const again = merge(
    [
      [{ ...misread, ...withTickerOf(corrected, misread), userEdit }, 60],
      [clip("ES"), 30],
    ],
    90,
  );
  expect(again.symbol).toBe("NQ");
  const { overlays } = again.userEdit!;
  expect(overlays.map(({ text, startSeconds }) => readCaption(text, again, startSeconds))).toEqual([
    "NQ Long +$5.00",
    "GC Short +$10.00",
  ]);
});

test("a merged clip may show what the crop of a camera leaves out", () => {
  const uncovered = (first: Partial<ClipRecord>, second: Partial<ClipRecord>) => {
    const clips = [clip("ES", first), clip("NQ", second)];
    const used = [{ start: 0, end: 60 }];
    const camera = { path: "/clips/merged/camera.mp4", filmed: used, voiced: used };
    const merged = merge(
      [
        [clips[0]!, 30],
        [clips[1]!, 30],
      ],
      60,
      "normalized",
      camera,
    );
    const shown = (each: ClipRecord) => ({ clip: each, layout: undefined });
    return clips.filter((each) => showsMore(shown(merged), shown(each))).map(({ symbol }) => symbol);
  };

  const filmed = (source: Rect): Partial<ClipRecord> => ({
    webcamPath: "/clips/camera.webm",
    userEdit: {
      ...{ sourceDurationSeconds: 30, estimatedDurationSeconds: 30, segments: [], overlays: [] },
      webcam: { startSeconds: 0, endSeconds: 30, placement: { frame: FULL_SOURCE, source } },
      updatedAt: "2026-01-02T11:00:00.000Z",
    },
  });
  const lowerHalf = { x: 0, y: 0.5, width: 1, height: 0.5 };
  expect(uncovered(filmed(FULL_SOURCE), filmed(lowerHalf))).toEqual(["NQ"]);
  expect(uncovered(filmed(lowerHalf), filmed(FULL_SOURCE))).toEqual([]);
});
