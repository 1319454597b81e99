import { execFileSync } from "node:child_process";
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { RenderService } from "#core/render/index.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
import { openSimulatedSession } from "../testing/simulatedSession.ts";

const SIZE = { width: 640, height: 360 };
const PANEL = { right: 100, bottom: 50 };
const BESIDE_PANEL = { x: 0, y: 0, width: 540 / 640, height: 310 / 360, framedIn: SIZE };
/** Where the window goes in each trade. */
const PLACES = [
  { ...SIZE, scale: 1.5 },
  { width: 800, height: 480, scale: 2 },
];

/** How many pixels of a video's frames have the panel's colour, of which nothing else on the chart has any. */
function panelIn(path: string): number {
  const frames = ["-v", "error", "-i", path, "-vf", "fps=5,scale=640:360:flags=neighbor"];
  const pixels = execFileSync("ffmpeg", [...frames, "-f", "rawvideo", "-pix_fmt", "rgb24", "-"], {
    maxBuffer: 2 ** 30,
  });
  expect(pixels.length).toBeGreaterThan(0);
  let found = 0;
  for (let at = 0; at < pixels.length; at += 3)
    if (pixels[at]! > 170 && pixels[at + 1]! < 90 && pixels[at + 2]! > 170) found += 1;
  return found;
}

test("the platform's account panel is in no video of a day with two screens", {
  timeout: 240_000,
}, async () => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-screens-"));
  const { store, controller, notices, play, close } = await openSimulatedSession(
    { at: 0, do: "trade", quantity: 0 },
    BESIDE_PANEL,
    { ...SIZE, panel: PANEL },
  );
  const follow = (quantity: number) => {
    play({ at: 0, do: "trade", quantity });
    return eventually(() => expect(controller.getStatus().chartWatcher.currentPosition).toBe(quantity));
  };
  try {
    for (const [index, place] of PLACES.entries()) {
      await follow(1);
      play({ at: 0, do: "resize-window", ...place });
      await follow(2);
      await follow(0);
      const recorded = () => notices.filter(({ title }) => title === "Trade recorded");
      await eventually(() => expect(recorded()).toHaveLength(index + 1));
    }
    const renderer = new RenderService({ tempRoot: folder, thumbnailRoot: folder });
    for (const { id } of store.getClips()) {
      const clip = store.getClip(id)!;
      expect(clip.awaitsLook).toBeUndefined();
      const videos = ["clean", "layout"].map((name) => join(folder, `${id}-${name}.mp4`));
      await renderer.renderClip(clip, "clean", videos[0]!);
      await renderer.renderClipWithLayout(clip, BUILT_IN_LAYOUTS[0]!, videos[1]!);
      expect(videos.map(panelIn)).toEqual([0, 0]);
    }
  } finally {
    await close();
    await removeFolder(folder);
  }
});
