import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { prepareExport } from "#core/render/exporting/prepareExport.ts";
import type { ClipRecord } from "#model/clip.ts";
import { CaptureRig } from "../testing/captureRig.ts";
import { DisturbedDay } from "../testing/disturbedDay.ts";

const DAYS = Number(process.env.VELMORA_SEEDS ?? 4);
const TRADES = 10;

/** The epoch second that each second of the clip's joined files shows. */
const secondsShown = ({ segments }: ClipRecord): number[] =>
  segments.flatMap(({ path, durationSeconds: length }) =>
    Array.from({ length }, (_, second) => Number(readFileSync(path, "utf8")) + second),
  );

test.for(Array.from({ length: DAYS }, (_, seed) => seed))(
  "every trade of disturbed day %i is one clip, cut from the right seconds",
  async (seed, { onTestFinished }) => {
    const rig = new CaptureRig();
    onTestFinished(() => rig.dispose());
    const day = new DisturbedDay(rig, seed % 2 ? "rolling" : "on-trade", seededRandom(seed));
    await day.play(TRADES);
    await rig.relaunch();
    expect(await rig.controller.recoverOrphanedCaptures()).toBe(0);
    expect(rig.notices.filter(({ level }) => level === "error")).toEqual([]);

    const clips = rig.store.getClips().reverse();
    expect(clips.map(({ symbol }) => symbol)).toEqual(day.trades.map(({ symbol }) => symbol));
    const created = rig.events.flatMap(({ type, payload }) => (type === "clip-created" ? payload.id : []));
    const recorded = rig.notices.flatMap(({ title, message }) => (title === "Trade recorded" ? message : []));
    for (const news of [created, recorded]) expect(news).toEqual([...new Set(news)]);

    for (const [index, clip] of clips.entries()) {
      const shown = secondsShown(clip);
      /** A moment that was not recorded lies where the footage goes on. */
      const placeOf = (moment = Infinity) => shown.filter((second) => second < moment).length;
      const markerAt = (type: string) => clip.markers.find((marker) => marker.type === type)?.offsetSeconds;
      const { entry, exit } = day.trades[index]!;
      expect([markerAt("entry"), markerAt("exit")], clip.symbol).toEqual([placeOf(entry), placeOf(exit)]);
      // A reading that is newer than the footage which first landed stays at that footage's end.
      for (const { atSeconds, pnl } of clip.pnlTimeline ?? [])
        expect(atSeconds, clip.symbol).toBeLessThanOrEqual(placeOf(pnl));
      for (const { atSeconds, pnl } of clip.pnlTimeline?.slice(0, 1) ?? [])
        expect(atSeconds, clip.symbol).toBe(placeOf(pnl));

      const lacksAPart =
        shown[0]! - entry > 2 ||
        (exit ?? 0) - shown.at(-1)! > 3 ||
        shown.some((second, index) => second - (shown[index - 1] ?? second) > 1);
      if (lacksAPart) expect(clip.hasGaps, clip.symbol).toBe(true);

      const { sourceDurationSeconds, segments: plan } = clip.autoEdit!;
      expect([sourceDurationSeconds, clip.durationSeconds]).toEqual([shown.length, shown.length]);
      expect([...plan.map(({ start }) => start), shown.length]).toEqual([0, ...plan.map(({ end }) => end)]);
      // The renderer takes the plan as it is.
      expect((await prepareExport(clip, join(rig.folder, "video.mp4"))).plan).toBe(clip.autoEdit);

      const source = join(clip.vault!.directory, "source");
      const named = new Set(
        clip.segments.flatMap(({ path, initializationPath }) => [path, initializationPath]),
      );
      expect(new Set(readdirSync(source).map((name) => join(source, name)))).toEqual(named);
      expect(new Set([...named].map((path) => readFileSync(path, "utf8"))).size).toBe(named.size);
    }
  },
);
