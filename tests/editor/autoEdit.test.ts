/*
 * Drives the running application through automatic edits and merges of generated recordings. The
 * four clips are written into the library before the application starts, and the tests send their
 * requests over the page's bridge and read back what was stored or left on disk. All tests share
 * one home folder and run in order: the merged clip that the second leaves behind is counted by
 * the last.
 */
import { mkdtempSync, readdirSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import type { ClipRecord } from "#model/clip.ts";
import { ask } from "../driver/bridge.ts";
import { clipFolder, editableClip, ffmpeg, writeLibrary } from "../driver/clips.ts";
import { storedClip } from "../driver/editor.ts";
import { type DrivenApplication, type DrivenWindow, startApplication, waitUntil } from "../driver/index.ts";

const home = mkdtempSync(join(tmpdir(), "velmora-autoedit-"));

let application: DrivenApplication;
let page: DrivenWindow;

const clipOf = (id: string) => storedClip(page, { id });

/** A trade from the first sixth of its recording to the last. */
function record(seconds: number, width: number): ClipRecord {
  const clip = editableClip(home, "ES1!", seconds, [], {
    recordedSize: { width, height: 90 },
    autoEdit: undefined,
    markers: [
      { id: "in", type: "entry", offsetSeconds: seconds / 6, label: "Entry" },
      { id: "out", type: "exit", offsetSeconds: (seconds / 6) * 5, label: "Exit" },
    ],
  });
  const picture = ["-f", "lavfi", "-i", `testsrc=s=${width}x90:r=30:d=${seconds}`, "-pix_fmt", "yuv420p"];
  ffmpeg(...picture, "-preset", "ultrafast", clip.rawPath!);
  return clip;
}

/**
 * The two minute-long recordings keep a merge busy long enough to be interrupted, while the short
 * ones add up to 5 s.
 */
const clips = [record(60, 160), record(60, 320), record(2, 160), record(3, 160)];
const [MINUTE, WIDE_MINUTE, TWO_SECONDS, THREE_SECONDS] = clips.map(({ id }) => id) as [
  string,
  string,
  string,
  string,
];

async function start(): Promise<void> {
  application = await startApplication({ home });
  page = await application.window("Velmora");
}

beforeAll(async () => {
  writeLibrary(home, clips);
  await start();
});
afterAll(async () => {
  await application?.quit();
  await removeFolder(home);
});

test("a minute of recording becomes a video of ten seconds", async () => {
  const { plan, summary } = await ask(page, "autoEdit", MINUTE, {
    targetSeconds: 10,
    slowNearLevels: true,
    keepEventsRealTime: true,
    maxSpeed: 16,
  });
  // Of 60 s, 18 are cut, so the remaining 42 must play faster than they were recorded to fit into
  // about ten.
  expect(summary).toBe("Auto Edit · 1:00 → 0:10 · 3 segments · cut 0:18");
  await ask(page, "saveClipEdit", MINUTE, { ...plan, overlays: [], updatedAt: "2026-01-02T11:00:00.000Z" });
  const { verified } = await ask(page, "renderClip", MINUTE, "square", { quality: "fast" });
  expect(Math.abs(verified!.durationSeconds - 9.6)).toBeLessThan(0.5);
});

test("a merged clip is exported like any other", async () => {
  const { clipId } = await ask(page, "mergeClips", [TWO_SECONDS, THREE_SECONDS]);
  await waitUntil("the merged clip", async () => (await clipOf(clipId)).status === "raw", 60_000);
  const { status, verified } = await ask(page, "renderClip", clipId, "square", { quality: "fast" });
  expect(status).toBe("ready");
  expect(verified!.durationSeconds).toBeCloseTo(5, 1);
});

test("a merge whose card is deleted ends, says nothing and lets the next one begin", async () => {
  await page.evaluate(
    `window.notices = []; velmora.onEvent((event) => event.type === "notice" && notices.push(event.payload.title))`,
  );
  const { clipId } = await ask(page, "mergeClips", [MINUTE, WIDE_MINUTE]);
  // A file in the folder shows that the merge has begun to write, so the deletion meets it in the
  // middle of its work.
  await waitUntil("the merge to write", () => readdirSync(clipFolder(home, clipId)).length > 0, 30_000);
  await ask(page, "deleteClip", clipId);
  const next = await ask(page, "mergeClips", [TWO_SECONDS, THREE_SECONDS]);
  await waitUntil("the next merge", async () => (await clipOf(next.clipId)).status === "raw", 60_000);
  expect(await page.evaluate("notices")).not.toContain("Merge failed");
  await ask(page, "deleteClip", next.clipId);
});

test("a merge cut off by the end of the application leaves nothing half-made", async () => {
  const { clipId } = await ask(page, "mergeClips", [MINUTE, WIDE_MINUTE]);
  const folder = clipFolder(home, clipId);
  await waitUntil("the merge to write", () => readdirSync(folder).length > 0, 30_000);
  // SIGKILL leaves the application no chance to tidy up, so the state checked below is the work of
  // the next start. Waiting for the end keeps two applications out of the same home.
  process.kill(application.pid!, "SIGKILL");
  await application.ended;

  await start();
  expect(await clipOf(clipId)).toMatchObject({
    status: "failed",
    failureReason: expect.stringContaining("The merge was interrupted when Velmora closed."),
  });
  await waitUntil("the merge's files to go", () => readdirSync(folder).length === 0);
  // Four recordings, the merged clip of the second test and this failed one make six; the third
  // test deleted both of its own.
  expect((await ask(page, "bootstrap")).clips).toHaveLength(6);
});
