import { expect, test } from "vitest";
import { DEFAULT_EXPORT_SETTINGS } from "#model/exporting/exportSettings.ts";
import { devClip } from "../testing/clips.ts";
import { defaultExportSettings } from "./exportSettings.ts";

test.each([
  ["the account that chose it", "ada", "ada", true],
  ["the next account on this computer", "ada", "bob", false],
  ["nobody", undefined, null, false],
])("posting the export is offered again to %s", (_, postingAccountId, signedIn, posts) => {
  const exportSettings = { ...DEFAULT_EXPORT_SETTINGS, postToProfile: true };
  const settings = defaultExportSettings(devClip(0), { exportSettings, postingAccountId }, signedIn);
  expect(settings.postToProfile).toBe(posts);
});

test.each([
  ["is not left out because there is none yet", { webcamHasAudio: false }, true],
  [
    "is left out when the edit hides the camera",
    { userEdit: { segments: [], webcam: { hidden: true } } as never },
    false,
  ],
  ["is exported otherwise", {}, true],
])("the camera's sound %s", (_, facts, isIncluded) => {
  const clip = devClip(0, { webcamHasAudio: true, userEdit: undefined, ...facts });
  const settings = defaultExportSettings(clip, { exportSettings: DEFAULT_EXPORT_SETTINGS }, null);
  expect(settings.includeCameraAudio).toBe(isIncluded);
});
