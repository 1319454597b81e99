import { expect, test } from "vitest";
import { plannedClip } from "../testing/plannedClip.ts";
import { stageScene } from "./stageScene.ts";

test("an export is shown whole: it has the clip's region and shape in it", () => {
  const clip = plannedClip({ region: { x: 0.1, y: 0, width: 0.8, height: 0.9 } });
  const exported = { width: 1080, height: 1920 };
  const rest = { layout: undefined, camera: undefined, firstSize: exported, showsExport: true };
  const { chart } = stageScene({ clip, aspect: "1:1", template: "story", shownSize: exported, ...rest });
  const whole = { x: 0, y: 0, width: 1, height: 1 };
  expect(chart).toEqual({ source: whole, destination: { x: 0.21875, y: 0, width: 0.5625, height: 1 } });
});
