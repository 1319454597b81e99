import { expect, test } from "vitest";
import { rawClip } from "#core/library/testing/clips.ts";
import { clipSchema } from "#model/clip.ts";
import { exportedFields } from "../exportResult.ts";
import { cloudResult } from "./cloudResult.ts";

const video = import.meta.filename;
const size = { width: 1920, height: 1080 };
const result = {
  outputPath: "final.mp4",
  verified: { durationSeconds: 12.5, ...size, frameCount: null },
  resolution: {
    requested: 1080,
    applied: 1080,
    ...size,
    sourceWidth: 2560,
    sourceHeight: 1440,
    upscaled: false,
    note: null,
  },
  settings: { resolution: 1080, quality: "high", frameRate: 30, destinationDirectory: null },
  warnings: null,
};

test("a result with no more than the needed facts completes a clip that the library can read again", async () => {
  const fields = exportedFields(rawClip({ id: "c" }), await cloudResult({ result }, video), {
    completedAt: "now",
    encodeSeconds: 0,
  });
  expect(clipSchema.partial().parse(JSON.parse(JSON.stringify(fields)))).toMatchObject({
    exportPath: video,
    verified: { durationSeconds: 12.5, ...size, codec: "" },
    lastExport: { quality: "high", frameRate: 30, pipeline: "legacy" },
  });
});

test.each(["verified", "resolution", "settings"])("a result without %s is refused", async (member) => {
  await expect(cloudResult({ result: { ...result, [member]: null } }, video)).rejects.toThrow("incomplete");
});
