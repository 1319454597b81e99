import { readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { changeSettings } from "#core/shell/changeSettings.ts";
import { WebcamRecorder } from "../../camera/index.ts";
import { cameraFolder } from "../captureFolders.ts";
import { CaptureRig, SOURCE } from "../testing/captureRig.ts";
import { simulatedCameraShell } from "../testing/simulatedCameraPage.ts";

test('in "on-trade" mode camera and microphone are written for trades alone, and for each from its first picture on', async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const { shell, pages } = simulatedCameraShell();
  const camera = new WebcamRecorder(shell);
  const rig = new CaptureRig({}, camera);
  onTestFinished(async () => {
    vi.useRealTimers();
    await rig.dispose();
  });
  await changeSettings(rig, { recordMode: "on-trade", cameraEnabled: true, microphoneEnabled: true });
  await rig.at(0).controller.start(SOURCE);
  await eventually(() => expect(rig.controller.getStatus().webcam?.status).toBe("recording"));
  let second = 0;
  const live = async (seconds: number) => {
    for (const end = second + seconds; second < end; ) {
      rig.at(++second);
      pages.at(-1)!.record(second);
      vi.advanceTimersByTime(1000);
      await rig.handled();
      await rig.controller.footageSettled();
    }
  };
  const folder = cameraFolder(rig.videosFolder);
  const recordings = () => readdirSync(folder).filter((name) => name.endsWith(".webm"));
  const written = () => recordings().filter((name) => statSync(join(folder, name)).size > 0);

  for (const symbol of ["NQ1!", "ES1!"]) {
    await live(100);
    expect(written()).toEqual([]);
    // The worst moment: the camera has just gone on in a new file, and the trade began before that.
    const { path } = camera.getState();
    while (camera.getState().path === path) await live(1);
    const entry = second - 2;
    await rig.position(1, { symbol, occurredAt: rig.now - 2000 });
    await live(40);
    await rig.position(0, { symbol });
    await live(12);
    await rig.scan({ detected: false });
    await rig.controller.footageSettled();

    const [clip] = rig.store.getClips((clip) => clip.symbol === symbol);
    const seen = readFileSync(clip!.webcamPath!, "utf8").split("\n").map(Number.parseFloat);
    for (let shown = entry; shown <= entry + 42; shown++) expect(seen).toContain(shown);
  }
});
