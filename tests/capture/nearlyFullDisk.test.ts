/*
 * Records trades onto a small disk that is kept almost full, and checks that footage stays
 * playable and that recording goes on. Two trades are recorded while there is room, and the first
 * one's size decides how much a ballast file must take up. The ballast is then written, removed
 * and written again around previews, exports and a third trade. The disk is mounted before the
 * application opens and detached at the end.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, rmSync, statfsSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { expect } from "vitest";
import { SmallDisk } from "#core/capture/controller/testing/smallDisk.ts";
import type { ClipRecord } from "#model/clip.ts";
import { ask, wholeClips } from "../driver/bridge.ts";
import { probe } from "../driver/clips.ts";
import { testOn } from "../driver/computer.ts";
import { enterWorkspace, openInEditor } from "../driver/editor.ts";
import { type DrivenWindow, waitUntil } from "../driver/index.ts";
import { playStep, startSession } from "../driver/simulatedChart.ts";

async function recordTrade(page: DrivenWindow, home: string): Promise<ClipRecord> {
  // The count is taken before the session, so that an older clip cannot be taken for the new one.
  const earlier = (await wholeClips(page)).length;
  await startSession(page, { preRollSeconds: 3, postRollSeconds: 3, segmentSeconds: 2 });
  // Longer than the 3 s pre-roll, so that a full pre-roll exists when the trade opens.
  await pause(4000);
  playStep(home, { do: "trade", quantity: 2, price: 21_450 });
  await pause(12_000);
  playStep(home, { do: "trade", quantity: 0, price: 21_450 });
  const hasFootage = async () => {
    const clips = await wholeClips(page);
    // The newest clip is expected first. Its mere presence is not enough: it must also have
    // segments and its vault entry.
    return clips.length > earlier && clips[0]!.segments.length > 0 && clips[0]!.vault;
  };
  await waitUntil("the clip", hasFootage, 100_000);
  await ask(page, "stopCapture");
  return (await wholeClips(page))[0]!;
}

const secondsOf = (path?: string) => Number(probe(path!, "-show_entries", "format=duration")[0]);

testOn.runIf(SmallDisk.canBeMade)(
  "on a disk with room for a trade and a half, every clip plays and is exported, and the next trade is recorded",
  { timeout: 300_000 },
  async ({ computer }) => {
    const videos = join(computer.home, "Videos");
    mkdirSync(videos);
    // Covers the Videos folder with a 100 MB disk held in memory. Files put there before the mount
    // would be hidden by it.
    execFileSync("mount", ["-t", "tmpfs", "-o", "size=100m", "tmpfs", videos]);
    try {
      await computer.openApplication();
      const page = await enterWorkspace(computer.application);
      await ask(page, "updateSettings", { autoExportEnabled: false, cameraEnabled: false });
      const trades = [await recordTrade(page, computer.home), await recordTrade(page, computer.home)];
      const bytes = trades[0]!.segments.reduce((sum, { path }) => sum + statSync(path).size, 0);
      const ballast = join(videos, "ballast");
      const leaveTradeAndHalf = () => {
        // The old ballast goes first, otherwise its own bytes would count as used and the new one
        // would come out too small.
        rmSync(ballast, { force: true });
        const { bavail, bsize } = statfsSync(videos);
        // With 80 MB free and a trade of 20 MB, 50 MB are written and 30 MB remain. If less than a
        // trade and a half were free, the size would be negative and the allocation would throw.
        writeFileSync(ballast, Buffer.alloc(bavail * bsize - 1.5 * bytes));
      };
      leaveTradeAndHalf();
      for (const { id, durationSeconds } of trades) {
        const { rawPath } = await ask(page, "ensureClipPreview", id);
        // With 0 digits the two lengths may differ by less than half a second.
        expect(secondsOf(rawPath)).toBeCloseTo(durationSeconds, 0);
      }
      // An export of so small a picture is larger than its footage, and needs the room.
      rmSync(ballast);
      for (const { id } of trades) {
        const { exportPath } = await ask(page, "renderClip", id, "clean");
        expect(secondsOf(exportPath)).toBeGreaterThan(1);
      }
      leaveTradeAndHalf();
      // Its recording alone leaves half a trade's room.
      await openInEditor(page, trades[1]!);
      await page.waitFor("the clip to play", "document.querySelector('.ce-video')?.readyState > 1");
      const next = await recordTrade(page, computer.home);
      expect(next.hasGaps).toBe(false);
      // The trade is held for 12 s between a pre-roll and a post-roll of 3 s each, about 18 s in
      // all, so 15 leaves some tolerance.
      expect(next.durationSeconds).toBeGreaterThanOrEqual(15);
      rmSync(ballast);
      await openInEditor(page, next);
      await waitUntil("its recording to play", async () => (await wholeClips(page))[0]!.rawPath);
    } finally {
      // A lazy unmount detaches the folder at once, even while a process still has files open on
      // it.
      execFileSync("umount", ["--lazy", videos]);
    }
  },
);
