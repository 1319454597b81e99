/*
 * Exports a clip with a square layout through the cloud and catches the layout that the render
 * farm is given. It is compared with the layout that the service's library keeps: the render gets
 * a crop that shows the right end of the chart, while the saved design stays without one. The
 * farm's `render` is replaced before the computer starts, so nothing is really drawn.
 */
import { writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { sha256Of } from "#core/common/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { FULL_SOURCE, fitPicture, type Rect } from "#model/geometry.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { startService } from "#simulators/service/index.ts";
import { RenderFarm } from "#simulators/service/renders/renderFarm.ts";
import { RENDERED, wholeComputer } from "./testing/wholeComputer.ts";

const CONSENT = { copy_version: 1, media_tracks_enabled: true, auto_upload: true, upload_existing: false };
const SIZE = { width: 160, height: 90 };
const chartOf = ({ elements }: ClipLayout) => elements.find(({ kind }) => kind === "chart")!;
/** The part of the recording that a square box shows, by the service's rule. */
const shownBy = (crop: Rect = FULL_SOURCE) => fitPicture(SIZE, crop, 1, "cover").source;

test("the cloud draws a chart's right edge, and its library keeps the layout's own design", async () => {
  const service = await startService();
  vi.useFakeTimers({ toFake: ["Date"] });
  let drawn: ClipLayout | undefined;
  vi.spyOn(RenderFarm.prototype, "render").mockImplementation(async ({ layout }) => {
    drawn = layout;
    // The size has to fit the content: "video" is five bytes, and the checksum below is taken from
    // the same text.
    const file = { path: service.state.storage.newPath(), size: 5, content_type: "video/mp4" };
    writeFileSync(file.path, "video");
    const final = { ...file, checksum_sha256: sha256Of("video") };
    return { final, preview: service.state.storage.copy(final), result: RENDERED } as never;
  });
  const computer = await wholeComputer(service, true);
  try {
    await computer.signIn();
    await computer.send({ type: "account.cloud.enable", ...CONSENT });
    // The chart fills the whole square and has no crop, so any crop seen in the render was added
    // on the way.
    const chart = { id: "chart", kind: "chart", rect: { x: 0, y: 0, width: 1, height: 1 }, z: 0 } as const;
    const mine = { id: "mine", name: "Mine", aspect: "square", background: "#000", elements: [chart] };
    await computer.request("saveLayout", mine as never);
    const { id } = computer.clip!;
    await computer.request("saveClipEdit", id, {
      ...{ sourceDurationSeconds: 60, estimatedDurationSeconds: 60, updatedAt: new Date().toISOString() },
      segments: [{ start: 0, end: 60, speed: 1, kind: "context" }],
      overlays: [],
      selectedLayoutId: "mine",
    });
    await computer.request("renderClip", id, "clean", { exportMode: "cloud" });

    const shown = shownBy(chartOf(drawn!).crop);
    // A square over a 160 by 90 recording takes the full height and 90 of the 160 in width. The
    // width is thus 0.5625, and a part that ends at 1 starts at 0.4375.
    expect(shown.x + shown.width).toBeCloseTo(1);
    expect(shown.width).toBeCloseTo(90 / 160);
    const saved = () =>
      service.state.clips.find(service.trader, id)!.project!.recipe as { layout: ClipLayout };
    // Waits, because the project may be saved after the render request has returned.
    await eventually(() => expect(chartOf(saved().layout)).toEqual(chart));
    // The export names the saved layout by its `updatedAt`, so the added crop does not make it
    // count as made from a different design.
    expect(computer.clip!.lastExport?.madeFrom?.layout).toBe(saved().layout.updatedAt);
  } finally {
    vi.useRealTimers();
    vi.restoreAllMocks();
    await computer.end();
    await service.stop();
  }
});
