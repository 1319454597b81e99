import { readFileSync, writeFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { changeSettings } from "#core/shell/changeSettings.ts";
import { WebcamRecorder } from "../../camera/index.ts";
import { CaptureRig, SOURCE } from "../testing/captureRig.ts";
import { simulatedCameraShell } from "../testing/simulatedCameraPage.ts";
import { SmallDisk } from "../testing/smallDisk.ts";

/** A disk of 1 GB and a real camera, both made smaller by the same factor. */
const [DISK_KILOBYTES, BYTES_PER_SECOND] = [2250, 1000];
const ENTRY = 3605;

test.runIf(SmallDisk.canBeMade)(
  "the trade after an hour without one is a whole clip, with its camera, on a disk that the camera would have filled",
  async ({ onTestFinished }) => {
    vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
    const disk = new SmallDisk(DISK_KILOBYTES);
    const { shell, pages } = simulatedCameraShell();
    const rig = new CaptureRig({}, new WebcamRecorder(shell), disk.folder);
    const startedAtMs = rig.now;
    rig.copier.joinCameras = async (parts, destination, fromMs, untilMs) => {
      const lines = parts.flatMap(({ path }) => readFileSync(path, "utf8").split("\n"));
      const isShown = (line: string) => {
        const atMs = startedAtMs + Number.parseFloat(line) * 1000;
        return fromMs <= atMs && atMs <= untilMs;
      };
      writeFileSync(destination, lines.filter(isShown).join("\n"));
      return fromMs;
    };
    onTestFinished(async () => {
      vi.useRealTimers();
      await rig.dispose();
      disk.remove();
    });
    await changeSettings(rig, { recordMode: "rolling", cameraEnabled: true, preRollSeconds: 15 });
    await rig.at(0).controller.start(SOURCE);
    await eventually(() => expect(rig.controller.getStatus().webcam?.status).toBe("recording"));

    const exit = ENTRY + 60;
    for (let second = 1; second <= exit + 12; second++) {
      rig.at(second);
      pages.at(-1)!.record(second, BYTES_PER_SECOND);
      vi.advanceTimersByTime(1000);
      if (second === ENTRY) await rig.position(1);
      if (second === exit) await rig.position(0);
      if (second % 50 === 0 || second === exit + 12) await rig.scan({ detected: false });
      await new Promise(setImmediate);
      // On a busy machine the real disk would fall behind these seconds.
      await rig.controller.footageSettled();
    }
    await rig.controller.stop();

    expect(rig.notices.map(({ title }) => title)).toEqual(["Your disk is almost full", "Trade recorded"]);
    const [clip] = rig.store.getClips();
    expect(clip).toMatchObject({ hasGaps: false, vault: { cameraCopied: true } });
    const shown = readFileSync(clip!.webcamPath!, "utf8").split("\n").map(Number.parseFloat);
    for (let second = ENTRY - 15; second <= exit; second++) expect(shown).toContain(second);
  },
);
