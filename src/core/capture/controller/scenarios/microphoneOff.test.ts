import { readFileSync } from "node:fs";
import { expect, onTestFinished, test } from "vitest";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { changeSettings } from "#core/shell/changeSettings.ts";
import { WebcamRecorder } from "../../camera/index.ts";
import { CaptureRig, SOURCE } from "../testing/captureRig.ts";
import { simulatedCameraShell } from "../testing/simulatedCameraPage.ts";

const SECONDS = 30 * 60;
const TRADE_EVERY = 180;

test.each(["rolling", "on-trade"] as const)(
  "in %s mode no clip holds a word that was said while the microphone was off",
  async (recordMode) => {
    const { shell, pages } = simulatedCameraShell();
    const camera = new WebcamRecorder(shell);
    const rig = new CaptureRig({}, camera);
    onTestFinished(() => rig.dispose());
    const random = seededRandom(recordMode.length);
    const isHeard: boolean[] = [];
    let microphoneEnabled = true;
    const change = (settings: object) => changeSettings(rig, settings);
    await change({ recordMode, cameraEnabled: true, microphoneEnabled });
    await rig.at(0).controller.start(SOURCE);
    await expect.poll(() => camera.getState().status).toBe("recording");

    for (let second = 1; second <= SECONDS; second++) {
      rig.at(second);
      if (random() < 0.02) {
        microphoneEnabled = !microphoneEnabled;
        // From this moment on, however long the disk takes.
        void change({ microphoneEnabled });
      }
      const page = pages.at(-1)!;
      if (second % 400 === 0) {
        if (second % 800 === 0) page.crash();
        else page.sleep();
        await expect
          .poll(() => [pages.at(-1) !== page, camera.getState().status])
          .toEqual([true, "recording"]);
      }
      if (second % TRADE_EVERY === 60) await rig.position(1, { price: 21_000 + second });
      if (second % TRADE_EVERY === 120) await rig.position(0);
      if (second % TRADE_EVERY === 132) await rig.scan({ detected: false });
      isHeard[second] = microphoneEnabled;
      pages.at(-1)!.record(second);
      await rig.handled();
    }
    await rig.controller.stop();
    await rig.controller.footageSettled();

    const clips = rig.store.getClips();
    expect(clips).toHaveLength(SECONDS / TRADE_EVERY);
    const heard = clips.flatMap(({ webcamPath }) => readFileSync(webcamPath!, "utf8").trim().split("\n"));
    expect(new Set(heard.map((line) => line.split(" ")[1])).size, "it was switched often").toBe(2);
    for (const line of heard) {
      const [second, sound] = line.split(" ");
      expect(sound, `second ${second}`).toBe(isHeard[Number(second)] ? "voice" : "silence");
    }
  },
);
