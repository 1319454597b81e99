import { execFileSync } from "node:child_process";
import {
  appendFileSync,
  copyFileSync,
  mkdirSync,
  readdirSync,
  rmSync,
  statfsSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { ClipChanges, ClipStore, ClipVault } from "#core/library/index.ts";
import { rawClip } from "#core/library/testing/clips.ts";
import { ClipMergeMedia, ClipMergeService } from "#core/merge/index.ts";
import { RenderService } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { ClipMedia } from "./api/clipMedia.ts";
import { RoomForWork } from "./roomForWork.ts";
import { SparePreviews } from "./sparePreviews.ts";

const home = "/tmp/v102/disk2";
const source = "/tmp/v102/source";
const log = (line: string) =>
  appendFileSync("/tmp/v102/unit.log", `${new Date().toISOString().slice(11, 19)} ${line}\n`);
const free = () => {
  const { bavail, bsize } = statfsSync(home);
  return Math.round((bavail * bsize) / 2 ** 20);
};
const seconds = (path?: string) =>
  execFileSync("ffprobe", ["-v", "error", "-show_entries", "format=duration", "-of", "csv=p=0", path!], {
    encoding: "utf8",
  }).trim();

function clip(id: string, cam: string): ClipRecord {
  const cuts = Array.from({ length: 20 }, (_, i) => ({
    start: i * 350 + 5,
    end: i * 350 + 11,
    speed: 1,
    kind: "context" as const,
  }));
  const directory = join(home, "Clips", id);
  mkdirSync(join(directory, "source"), { recursive: true });
  mkdirSync(join(directory, "camera"));
  const parts = readdirSync(source)
    .filter((n) => n.endsWith(".m4s"))
    .sort();
  for (const n of ["init.mp4", ...parts]) copyFileSync(join(source, n), join(directory, "source", n));
  copyFileSync(join("/tmp/v102", cam), join(directory, "camera", cam));
  const segments = parts.map((n, i) => ({
    path: join(directory, "source", n),
    initializationPath: join(directory, "source/init.mp4"),
    startedAt: 1000 + 2 * i,
    endedAt: 1002 + 2 * i,
    durationSeconds: 2,
  }));
  const plan = { sourceDurationSeconds: 7200, estimatedDurationSeconds: 120, segments: cuts };
  return rawClip({
    id,
    symbol: id,
    durationSeconds: 7200,
    segments,
    autoEdit: plan,
    userEdit: {
      ...plan,
      overlays: [],
      updatedAt: "2026-01-02T11:00:00.000Z",
      webcam: { startSeconds: 0, endSeconds: 600 },
      aspect: "original",
    },
    webcamPath: join(directory, "camera", cam),
    webcamOffsetSeconds: 0,
    webcamHasAudio: true,
    vault: { directory, adoptedAt: "2026", fileCount: 3602, sourceBytes: 1, cameraCopied: true },
  });
}

test("live", { timeout: 1_500_000 }, async () => {
  const [a, b] = [clip("a", "cut.webm"), clip("b", "live.webm")];
  const store = new ClipStore(join(home, "state.json"));
  const vault = new ClipVault(join(home, "Clips"));
  const clips = new ClipChanges(store, vault);
  for (const each of [a, b]) await store.upsertClip(each);
  const renderer = new RenderService({ tempRoot: join(home, "temp"), thumbnailRoot: join(home, "stills") });
  const previews = new SparePreviews({ store, clips, vault, renderer });
  const room = new RoomForWork({
    previews,
    clipsFolder: vault.root(),
    userFolder: home,
    workingFolder: join(home, "temp"),
    isSessionOn: () => true,
  });
  const events = { send() {}, notify() {} } as never;
  const media = new ClipMedia({ store, clips, vault, renderer, previews, room } as never, events);
  const merges = new ClipMergeService({
    store,
    clipVault: vault,
    media: new ClipMergeMedia(renderer),
    ensureFootage: (c) => media.ensureFootage(c),
    inRoom: (...m) => room.forMerge(...m),
    thumbnail: async () => undefined,
    getLayout: () => undefined,
    signalOf: (id) => media.work.signalOf(id),
    sendEvent: () => {},
  });
  for (const wanted of [1150, 300]) {
    const ballast = join(home, "ballast");
    rmSync(ballast, { force: true });
    for (const id of ["a", "b"]) {
      rmSync(previews.pathOf(id), { force: true });
      await clips.apply(id, () => ({ rawPath: undefined }));
    }
    for (let extra = free() - wanted; extra > 0; extra -= 16)
      appendFileSync(ballast, Buffer.alloc(16 * 2 ** 20));
    log(`--- ${free()} MB free, a trade writes 1 MB every 2 s`);
    mkdirSync(join(home, "trade"), { recursive: true });
    let [written, lost, least] = [0, 0, Infinity];
    const trade = setInterval(() => {
      try {
        writeFileSync(join(home, "trade", `${written + lost}`), Buffer.alloc(2 ** 20));
        written++;
      } catch {
        lost++;
      }
    }, 2000);
    const watching = setInterval(() => {
      least = Math.min(least, free());
    }, 100);
    const attempt = async (name: string, work: () => Promise<unknown>) => {
      least = Infinity;
      const [t, before] = [Date.now(), free()];
      const result = await work().then(
        (r) => `ok ${r}`,
        (e) => `SAYS: ${e.message}`,
      );
      log(
        `${name}: ${((Date.now() - t) / 1000).toFixed(1)} s, free ${before} -> ${free()}, least ${least}; ${result}`,
      );
    };
    const exported = (id: string) => async () => {
      const path = join(vault.directoryFor(id), "exports", "x.mp4");
      const c = store.getClip(id)!;
      const r = await room.forExport(c, path, media.work.signalOf(id), (signal) =>
        renderer.renderClip(c, "clean", path, undefined, {}, signal),
      );
      const text = `${seconds(path)} s, ${(r.fileBytes / 2 ** 20).toFixed(0)} MB ${r.warnings}`;
      rmSync(path);
      return text;
    };
    const merge = async () => {
      const { clipId } = await merges.merge(["a", "b"]);
      await merges.settled();
      const m = store.getClip(clipId)!;
      const text =
        m.status === "failed"
          ? `SAYS: ${m.failureReason}`
          : `${seconds(m.rawPath)} s, camera ${m.webcamPath && seconds(m.webcamPath)}, ${m.merge?.join}, warnings ${m.merge?.warnings}`;
      await store.removeClip(clipId);
      rmSync(vault.directoryFor(clipId), { recursive: true, force: true });
      return text;
    };
    if (wanted > 1000) {
      await attempt("open A", async () => seconds((await media.ensurePreview(a)).rawPath));
      await attempt("merge, A with a preview", merge);
    } else {
      await attempt("open A", async () => seconds((await media.ensurePreview(a)).rawPath));
      await attempt("merge", merge);
      await attempt("export B", exported("b"));
    }
    clearInterval(trade);
    clearInterval(watching);
    log(`TRADE wrote ${written}, lost ${lost}; left in temp: ${readdirSync(join(home, "temp"))}`);
    expect(lost).toBe(0);
    rmSync(join(home, "trade"), { recursive: true });
  }
});
