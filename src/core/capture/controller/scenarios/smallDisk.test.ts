import { existsSync, readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { clipIdForSession } from "#core/library/index.ts";
import { captureCacheFolder, manifestFolder } from "../captureFolders.ts";
import { CaptureRig, SOURCE } from "../testing/captureRig.ts";
import { DisturbedDay } from "../testing/disturbedDay.ts";
import { ScriptedCamera } from "../testing/scriptedCamera.ts";
import { SmallDisk } from "../testing/smallDisk.ts";

const DAYS = Number(process.env.VELMORA_SEEDS ?? 3);
const TRADES = 10;
/** Room for the footage of every trade once, but not twice. */
const DISK_KILOBYTES = 6000;

test.runIf(SmallDisk.canBeMade).for(Array.from({ length: DAYS }, (_, seed) => seed))(
  "on day %i a small disk keeps all that could be written of each trade, with its camera, and nothing twice",
  async (seed, { onTestFinished }) => {
    const disk = new SmallDisk(DISK_KILOBYTES);
    const camera = new ScriptedCamera();
    const rig = new CaptureRig({}, camera, disk.folder);
    onTestFinished(async () => {
      await rig.dispose();
      disk.remove();
    });
    rig.controller.setSettings(await rig.store.updateSettings({ cameraEnabled: true }));
    const day = new DisturbedDay(rig, seed % 2 ? "rolling" : "on-trade", seededRandom(seed), {
      disk,
      camera,
    });
    await day.play(TRADES);

    const left = rig.store
      .getClips(({ segments }) => segments.length > 0)
      .filter((clip) => !rig.vault.isAdopted(clip));
    for (const clip of left) await rig.store.upsertClip((await rig.vault.adopt(clip)).clip);
    await rig.controller.start(SOURCE);
    await rig.controller.stop();
    await rig.controller.footageSettled();

    expect(rig.store.getClips().map(({ symbol }) => symbol)).toEqual(
      day.trades.map(({ symbol }) => symbol).reverse(),
    );
    for (const [sessionId, kept] of day.kept) {
      const clip = rig.store.getClip(clipIdForSession(sessionId))!;
      const { entry, exit = Infinity } = day.trades.find(({ symbol }) => symbol === clip.symbol)!;
      const shown = new Set(
        clip.segments.flatMap(({ path, durationSeconds: length }) =>
          Array.from({ length }, (_, second) => Number(readFileSync(path, "utf8")) + second),
        ),
      );
      const lost = [...kept].filter((second) => second >= entry && second < exit && !shown.has(second));
      expect(lost, clip.symbol).toEqual([]);
      expect(existsSync(clip.webcamPath ?? ""), `the camera of ${clip.symbol}`).toBe(true);
    }
    expect(readdirSync(manifestFolder(disk.folder))).toEqual([]);
    const held = readdirSync(captureCacheFolder(disk.folder)).filter((name) => name.endsWith(".m4s"));
    expect(held).toEqual([]);
  },
);
