/*
 * Checks what happens to captions when a new cut is applied to an hour-long clip. Captions are
 * placed in source seconds, a plan of segments is applied, and the result is compared in output
 * seconds, as a viewer would see it. Fixed examples cover the timing, the rows and merged clips,
 * and a seeded run of 200 random cuts looks for drift.
 */
import { expect, test } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import type { MergePart } from "#model/clip.ts";
import type { EditSegment } from "#model/editing/editSegments.ts";
import { plannedClip, segment } from "../testing/plannedClip.ts";
import { applyPlan, describeCutElements } from "./applyPlan.ts";
import { type EditorState, elementRows, isText } from "./document.ts";
import { addTextElement } from "./elements.ts";
import { DEFAULT_TEXT_STYLE } from "./limits.ts";
import { outputDurationSeconds, rangeOutputWindows } from "./plan.ts";
import { createEditorState } from "./savedEdit.ts";

const HOUR = 3600;
/**
 * The estimate is worked out from the segments, so a plan cannot contradict itself.
 */
const planOf = (segments: EditSegment[]) => ({
  sourceDurationSeconds: HOUR,
  estimatedDurationSeconds: outputDurationSeconds(segments),
  segments,
});
const clip = plannedClip({ durationSeconds: HOUR, autoEdit: planOf([segment(0, HOUR)]) });
/**
 * Adds the captions one after another to a fresh state. Their content names their start, which the
 * last test uses to find them again.
 */
const captioned = (...ranges: [number, number][]) =>
  ranges.reduce((state, [startSeconds, endSeconds]) => {
    const caption = { content: `From ${startSeconds}`, startSeconds, endSeconds, style: DEFAULT_TEXT_STYLE };
    const { state: next, message } = addTextElement(state, caption);
    // A message would mean that the caption was not added as asked, and the test would go on with
    // a wrong start.
    expect(message).toBeUndefined();
    return next;
  }, createEditorState(clip));

const cutTo = (state: EditorState, segments: EditSegment[], of = clip) =>
  applyPlan(state, planOf(segments), of).state;

/**
 * Gives one list per caption with its output windows, so a caption in cut footage gives an empty
 * list. Rounding to hundredths hides floating-point noise.
 */
const shown = ({ elements, segments }: EditorState) =>
  elements
    .filter(isText)
    .map((caption) =>
      rangeOutputWindows(segments, caption).map(({ startSeconds, endSeconds }) =>
        [startSeconds, endSeconds].map((at) => +at.toFixed(2)),
      ),
    );

/** Twelve minutes in half a minute: the entry, then fast footage, a cut, and the exit. */
const cut = [segment(0, 10), segment(10, 510, 50), segment(1000, 1010)];

test.each<[string, [number, number], [number, number][]]>([
  ["over footage that plays at once as fast", [110, 113], [[12, 15]]],
  ["of a second and a half", [110, 111.5], [[12, 13.5]]],
  ["of ten seconds", [110, 120], [[12, 15]]],
  ["over the whole clip", [0, HOUR], [[0, 30]]],
  ["that still plays as long", [2, 5], [[2, 5]]],
  ["at the end", [1009, 1012], [[27, 30]]],
  ["in footage that is cut", [700, 703], []],
])("a caption %s keeps its moment and its time", (_, range, expected) => {
  // In `cut`, second 110 plays at 10 + 100 / 50 = 12. Three seconds on screen there take 150
  // seconds of source, so the caption has to be stretched to read [12, 15].
  const before = captioned(range);
  const after = cutTo(before, cut);
  expect(shown(after)).toEqual([expected]);
  expect(shown(cutTo(after, cut))).toEqual([expected]);
  // And it is as long as before, should all play in real time again.
  const [[again]] = shown(cutTo(after, [segment(0, HOUR)])) as [[[number, number]]];
  // The ten-second caption is the exception: the cut shortened it to three seconds, and it does
  // not grow back.
  const length = range[1] - range[0];
  expect(again[1] - again[0]).toBeCloseTo(length === 10 ? 3 : length, 1);
});

test("captions that meet in a new cut stand on rows of their own and apart in the picture", () => {
  // At fifty times the speed the first three start at 11.8, 11.86 and 11.92, so they overlap once
  // each lasts three seconds. The fourth lies in cut footage, meets nothing and can stay on row 0.
  const after = cutTo(captioned([100, 103], [103, 106], [106, 109], [700, 703]), cut);
  const rows = elementRows(after).map(({ id }) => id);
  const texts = after.elements.filter(isText);
  expect(texts.map(({ trackId }) => rows.indexOf(trackId))).toEqual([0, 1, 2, 0]);
  expect(new Set(texts.map(({ position }) => position.y)).size).toBe(3);
  expect(describeCutElements(after)).toBe("1 caption in cut footage");
});

test("no caption reaches into the next trade of a merged clip", () => {
  const parts = [0, 1000].map((offsetSeconds) => ({
    clipId: `${offsetSeconds}`,
    offsetSeconds,
    durationSeconds: 1000,
  }));
  const merged = { ...clip, merge: { mergedAt: "", join: "copy" as const, parts: parts as MergePart[] } };
  // Second 508 plays at 19.96, and the second part's footage starts at 20. The caption is
  // therefore moved back to end at 20 instead of running on into it.
  expect(shown(cutTo(captioned([508, 511]), cut, merged))).toEqual([[[17, 20]]]);
});

test("captions are readable and never grow, whatever is cut in whichever order", () => {
  // The fixed seed gives the same cuts at every run of the test, so a failure can be repeated.
  const random = seededRandom(7);
  const start = captioned([100, 103], [200, 202], [1500, 1503], [3590, 3593]);
  const lengths = [3, 2, 3, 3];
  let state = start;
  for (let run = 0; run < 200; run++) {
    // Eight sorted bounds pair up into four segments that are in order and do not overlap.
    const bounds = Array.from({ length: 8 }, () => random() * HOUR).sort((a, b) => a - b);
    const segments = [0, 2, 4, 6].map((at) =>
      segment(bounds[at]!, bounds[at + 1]!, 1 + Math.floor(random() * 198) / 2),
    );
    // The state is carried from run to run, so small errors would add up. Segments that play for
    // three seconds or less are dropped, as the longest caption would not fit.
    state = cutTo(
      state,
      segments.filter(({ start, end, speed }) => (end - start) / speed > 3),
    );
    // Sums the windows, because a caption may be split over several segments.
    const seconds = new Map(
      state.elements
        .filter(isText)
        .map((caption) => [
          caption.content,
          rangeOutputWindows(state.segments, caption).reduce(
            (sum, { startSeconds, endSeconds }) => sum + endSeconds - startSeconds,
            0,
          ),
        ]),
    );
    ["From 100", "From 200", "From 1500", "From 3590"].forEach((content, index) => {
      const is = seconds.get(content)!;
      // Zero is allowed, since the footage may be cut; a caption that shows at all must keep its
      // first length to within 0.2 seconds.
      if (is > 0) expect(Math.abs(is - lengths[index]!), `${content}, run ${run}`).toBeLessThan(0.2);
    });
  }
});
