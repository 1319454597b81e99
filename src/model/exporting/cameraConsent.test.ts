import { expect, test } from "vitest";
import type { ClipRecord } from "../clip.ts";
import { TAKEN_OUT } from "../effectiveEdit.ts";
import { BUILT_IN_LAYOUTS } from "../layouts/builtInLayouts.ts";
import { showsCamera } from "../layouts/layoutCamera.ts";
import { showsTrader, wouldShowTrader } from "./cameraConsent.ts";

const layout = BUILT_IN_LAYOUTS.find(showsCamera)!;
const filmed = { webcamPath: "/camera.webm", webcamHasAudio: true } as ClipRecord;
const withLane = (webcam?: object) => ({ userEdit: { segments: [], webcam } }) as unknown as ClipRecord;
const lane = withLane({ startSeconds: 0, endSeconds: 9 });

test.each<[string, Partial<ClipRecord>, typeof layout | undefined, boolean, boolean]>([
  ["that was never edited has the voice", {}, undefined, true, false],
  ["with its camera in the edit has the face as well", lane, undefined, true, true],
  ["whose camera was taken out keeps the voice", withLane(), undefined, true, false],
  ["in a layout with a place for the camera", {}, layout, true, true],
  ["in that layout, whose camera was taken out", withLane(TAKEN_OUT), layout, false, false],
  ["without a camera", { webcamPath: undefined, webcamHasAudio: false }, layout, false, false],
])("a video of a clip %s", (_, fields, shownIn, withSound, muted) => {
  const shows = (includeCameraAudio: boolean) =>
    wouldShowTrader({ ...filmed, ...fields }, shownIn, { includeCameraAudio });
  expect([shows(true), shows(false)]).toEqual([withSound, muted]);
});

test("a file shows the trader unless it is known not to", () => {
  const lastExport = { completedAt: "noon", showsTrader: false } as ClipRecord["lastExport"];
  expect(showsTrader({ ...filmed, lastExport })).toBe(false);
  expect(showsTrader({ ...filmed, lastExport }, "dawn")).toBe(true);
  expect(showsTrader(filmed)).toBe(true);
});
