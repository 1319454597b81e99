import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { ClipRecord } from "#model/clip.ts";
import { type DrivenApplication, type DrivenWindow, startApplication, waitUntil } from "../driver/index.ts";
import { ask } from "../driver/simulatedChart.ts";

const home = mkdtempSync(join(tmpdir(), "velmora-autoedit-"));
const clipsRoot = join(home, "Videos/Velmora/Clips");
const [MINUTE, WIDE_MINUTE, TWO_SECONDS, THREE_SECONDS] = [1, 2, 3, 4].map(
  (number) => `0b8f2a34-5a0e-4c8e-9d2b-00000000000${number}`,
) as [string, string, string, string];

let application: DrivenApplication;
let page: DrivenWindow;

const clipOf = async (id: string) => (await ask(page, "bootstrap")).clips.find((clip) => clip.id === id)!;

/** A trade from the first sixth of its recording to the last. */
function record(id: string, seconds: number, width: number): ClipRecord {
  const directory = join(clipsRoot, id);
  const rawPath = join(directory, "preview.mp4");
  mkdirSync(directory, { recursive: true });
  const picture = ["-f", "lavfi", "-i", `testsrc=s=${width}x90:r=30:d=${seconds}`, "-pix_fmt", "yuv420p"];
  execFileSync("ffmpeg", ["-v", "error", ...picture, "-preset", "ultrafast", rawPath]);
  return {
    id,
    symbol: "ES1!",
    side: "long",
    quantity: 1,
    openedAt: "2026-01-02T10:00:10.000Z",
    closedAt: "2026-01-02T10:00:50.000Z",
    durationSeconds: seconds,
    segments: [],
    hasGaps: false,
    rawPath,
    recordedSize: { width, height: 90 },
    vault: {
      directory,
      adoptedAt: "2026-01-02T10:01:00.000Z",
      fileCount: 1,
      sourceBytes: 1,
      cameraCopied: false,
    },
    template: "clean",
    markers: [
      { id: "in", type: "entry", offsetSeconds: seconds / 6, label: "Entry" },
      { id: "out", type: "exit", offsetSeconds: (seconds / 6) * 5, label: "Exit" },
    ],
    status: "raw",
  };
}

async function start(): Promise<void> {
  application = await startApplication({ home });
  page = await application.window("Velmora");
}

beforeAll(async () => {
  const clips = [
    record(MINUTE, 60, 160),
    record(WIDE_MINUTE, 60, 320),
    record(TWO_SECONDS, 2, 160),
    record(THREE_SECONDS, 3, 160),
  ];
  mkdirSync(join(home, "user-data"));
  writeFileSync(join(home, "user-data/velmora-state.json"), JSON.stringify({ schemaVersion: 4, clips }));
  await start();
});
afterAll(async () => {
  await application?.quit();
  rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

test("a minute of recording becomes a video of ten seconds", async () => {
  const { plan, summary } = await ask(page, "autoEdit", MINUTE, {
    targetSeconds: 10,
    slowNearLevels: true,
    keepEventsRealTime: true,
    maxSpeed: 16,
  });
  expect(summary).toBe("Auto Edit · 1:00 → 0:10 · 5 segments");
  await ask(page, "saveClipEdit", MINUTE, { ...plan, overlays: [], updatedAt: "2026-01-02T11:00:00.000Z" });
  const { verified } = await ask(page, "renderClip", MINUTE, "square", { quality: "fast" });
  expect(Math.abs(verified!.durationSeconds - 9.72)).toBeLessThan(0.5);
});

test("a merged clip is exported like any other", async () => {
  const { clipId } = await ask(page, "mergeClips", [TWO_SECONDS, THREE_SECONDS]);
  await waitUntil("the merged clip", async () => (await clipOf(clipId)).status === "raw", 60_000);
  const { status, verified } = await ask(page, "renderClip", clipId, "square", { quality: "fast" });
  expect(status).toBe("ready");
  expect(verified!.durationSeconds).toBeCloseTo(5, 1);
});

test("a merge cut off by the end of the application leaves nothing half-made", async () => {
  const { clipId } = await ask(page, "mergeClips", [MINUTE, WIDE_MINUTE]);
  const folder = join(clipsRoot, clipId);
  await waitUntil("the merge to write", () => readdirSync(folder).length > 0, 30_000);
  process.kill(application.pid!, "SIGKILL");
  await application.ended;

  await start();
  expect(await clipOf(clipId)).toMatchObject({
    status: "failed",
    failureReason: expect.stringContaining("The merge was interrupted when Velmora closed."),
  });
  await waitUntil("the merge's files to go", () => readdirSync(folder).length === 0);
  expect((await ask(page, "bootstrap")).clips).toHaveLength(6);
});
