/*
 * Renders a 160x90 chart, black but for a white stripe in its last 9 columns, through a square
 * layout and averages the first frame into ten greys. A cut to 90x90 against the right edge makes
 * the stripe exactly the last tenth; one about the middle would lose it.
 */
import { expect, test } from "vitest";
import { pixelsAt, played, recordFragments, testClip, testLayout } from "../testing/testFootage.ts";
import { testRecording } from "../testing/testRecording.ts";

const { at, service } = testRecording();

test("a chart that a layout cuts keeps its right edge", async () => {
  const marked = "color=black:s=160x90:r=30:d=2,drawbox=x=iw-9:w=9:h=ih:c=white:t=fill";
  const source = ["-f", "lavfi", "-i", marked, "-c:v", "libx264", "-pix_fmt", "yuv420p"];
  const footage = await recordFragments(at("marked"), source, 2);
  const layout = testLayout("square", [{ kind: "chart", rect: { x: 0, y: 0, width: 1, height: 1 } }]);
  await service().renderClipWithLayout(testClip(footage, [played(0, 1)]), layout, at("cut.mp4"));
  const columns = [...(await pixelsAt(at("cut.mp4"), 0, "scale=10:1:flags=area"))];
  expect(columns.map((grey) => grey > 128)).toEqual([...Array(9).fill(false), true]);
});
