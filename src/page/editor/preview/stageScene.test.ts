import { expect, test } from "vitest";
import { EXPORT_ASPECTS } from "#model/clip.ts";
import { regionFrame } from "#model/editing/regionFrame.ts";
import { plannedClip } from "../testing/plannedClip.ts";
import { pinnedPart, stageScene } from "./stageScene.ts";

const sceneOf = (aspect: (typeof EXPORT_ASPECTS)[number], template: "clean" | "story") => {
  const clip = plannedClip({ region: { x: 0.1, y: 0, width: 0.8, height: 0.9 } });
  const firstSize = { width: 1920, height: 1080 };
  const rest = { layout: undefined, camera: undefined, shownSize: undefined, showsExport: false };
  return stageScene({ clip, aspect, template, firstSize, ...rest });
};

test("what is pinned in one shape is the same part of the recording in every other, undistorted", () => {
  const scenes = EXPORT_ASPECTS.flatMap((aspect) => [sceneOf(aspect, "clean"), sceneOf(aspect, "story")]);
  for (const scene of scenes) {
    const { source, part } = pinnedPart(scene, { x: 0.6, y: 0.1, width: 0.3, height: 0.5 });
    const pinnedRatio = (source.width / source.height) * scene.ratio;
    expect((part.width / part.height) * scene.recordedRatio).toBeCloseTo(pinnedRatio);
    for (const other of scenes) {
      const frame = regionFrame({ part, frame: source }, other.recordedRatio, other.ratio);
      expect((frame.width / frame.height) * other.ratio).toBeCloseTo(pinnedRatio);
    }
  }
});

test("a box that reaches beyond the picture pins what it holds of it", () => {
  const whole = { x: 0, y: 0, width: 1, height: 1 };
  const { source, part } = pinnedPart(sceneOf("9:16", "clean"), whole);
  expect(source).toMatchObject({ x: 0, width: 1 });
  expect(source.height).toBeLessThan(0.5);
  expect(part).toEqual(whole);
  const filled = pinnedPart(sceneOf("9:16", "story"), whole).part;
  expect([filled.x + filled.width, filled.height]).toEqual([1, 1]);
});

test("an export is shown whole: it has the clip's region and shape in it", () => {
  const clip = plannedClip({ region: { x: 0.1, y: 0, width: 0.8, height: 0.9 } });
  const exported = { width: 1080, height: 1920 };
  const rest = { layout: undefined, camera: undefined, firstSize: exported, showsExport: true };
  const { chart } = stageScene({ clip, aspect: "1:1", template: "story", shownSize: exported, ...rest });
  const whole = { x: 0, y: 0, width: 1, height: 1 };
  expect(chart).toEqual({ source: whole, destination: { x: 0.21875, y: 0, width: 0.5625, height: 1 } });
});
