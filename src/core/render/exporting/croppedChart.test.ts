/*
 * Draws gray windows with a white panel at the right edge and checks that a crop set in one window
 * size removes the panel in others. Each window is rendered twice, with the layout as it is and
 * with the one that layoutForService derives for the clip.
 */
import { expect, test } from "vitest";
import { layoutForService } from "#core/cloud/project/placedBoxes.ts";
import { ffmpeg, ffmpegOutput, played, testClip, testLayout } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";

const { at, service } = testRecording();

/** In points: a platform's panel is as wide in every window. */
const PANEL = 300;
/**
 * The width is 1 - 300 / 1600 = 0.8125. Taken as a plain share, it would keep 650 of 800 points in
 * the smaller window, where the panel already begins at 500.
 */
const crop = { x: 0, y: 0, width: 1 - PANEL / 1600, height: 1, framedIn: { width: 1600, height: 900 } };
const layout = testLayout("desktop", [{ kind: "chart", rect: { x: 0, y: 0, width: 1, height: 1 }, crop }]);

test.each([
  ["in which it was set", 1600, 900, 1],
  ["that is smaller", 800, 600, 1],
  ["that is larger", 2400, 1000, 1],
  ["of a Retina screen", 1800, 1200, 2],
])(
  "what a layout crops away of a window is not in the video of one %s",
  async (name, width, height, scale) => {
    const rawPath = at(`${name}.mp4`);
    // The video is in pixels, so at scale 2 the panel takes 600 of the 1800.
    const panel = `drawbox=x=iw-${PANEL * scale}:w=${PANEL * scale}:h=ih:c=white:t=fill`;
    const source = `color=gray:s=${width}x${height}:r=10:d=1,${panel}`;
    await ffmpeg("-f", "lavfi", "-i", source, "-pix_fmt", "yuv420p", "-crf", "1", rawPath);
    const windowSizes = [{ width: width / scale, height: height / scale }];
    const clip = testClip([], [played(0, 1)], { rawPath, windowSizes, recordedSize: { width, height } });
    for (const [place, drawn] of Object.entries({ here: layout, cloud: layoutForService(layout, clip) })) {
      // The service knows nothing of windows.
      const sent = place === "cloud" ? { ...clip, windowSizes: undefined } : clip;
      const path = at(`${name}-${place}.mp4`);
      const { outputPath } = await service().renderClipWithLayout(sent, drawn, path, () => {}, {});
      const seen = await ffmpegOutput(
        "-i",
        outputPath,
        "-frames:v",
        "1",
        "-pix_fmt",
        "gray",
        "-f",
        "rawvideo",
      );
      // White left over would exceed the upper bound. The Set leaves at most 256 values, as
      // spreading a whole frame's bytes into arguments could overflow the stack.
      expect(Math.max(...new Set(seen)), place).toBeLessThan(160);
      expect(Math.min(...new Set(seen)), place).toBeGreaterThan(90);
    }
  },
);
