import { cpSync, existsSync, readdirSync, readFileSync, renameSync, rmSync, utimesSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { clipIdForSession } from "#core/library/index.ts";
import { rawClip } from "#core/library/testing/clips.ts";
import { cameraFolder, captureCacheFolder, manifestsIn } from "../captureFolders.ts";
import { CaptureRig, SOURCE } from "../testing/captureRig.ts";
import { ScriptedCamera } from "../testing/scriptedCamera.ts";

/** A sync program shares the "Videos" folder of a desk computer with a laptop. */

afterEach(() => void vi.unstubAllEnvs());

function open(name: "desk" | "laptop" | "successor", videosFolder?: string): CaptureRig {
  vi.stubEnv("VELMORA_HOME", `/home/${name}`);
  const rig = new CaptureRig({}, new ScriptedCamera(), videosFolder);
  onTestFinished(() => rig.dispose());
  return rig;
}

/** The desk is in a trade, of which the helper has written a part. */
async function deskInTrade() {
  const desk = open("desk");
  const settings = { cameraEnabled: true, recordMode: "rolling" } as const;
  desk.controller.setSettings(await desk.store.updateSettings(settings));
  await desk.at(-20).controller.start(SOURCE);
  await desk.at(0).position(2, { symbol: "ES1!" });
  const sessionId = String(desk.commands("markTrade")[0]!.sessionId);
  desk.helper.record(sessionId, desk.at(-15).now, desk.at(30).now);
  return { desk, sessionId };
}

async function useLaptop(videosFolder: string) {
  const laptop = open("laptop", videosFolder);
  await expect(laptop.controller.recoverOrphanedCaptures()).resolves.toBe(0);
  laptop.controller.setSettings(await laptop.store.updateSettings({ cameraEnabled: true }));
  await laptop.controller.start(SOURCE);
  await laptop.controller.stop();
  expect(laptop.store.getClips()).toEqual([]);
  vi.stubEnv("VELMORA_HOME", "/home/desk");
}

const filesIn = (folder: string) => readdirSync(folder, { recursive: true, encoding: "utf8" }).toSorted();

test("a trade under way belongs to the computer that records it", async () => {
  const { desk } = await deskInTrade();
  const [recording] = desk.commands("startCapture");
  const folder = String(recording!.outputDirectory);
  const before = filesIn(folder);
  expect(before).toContainEqual(expect.stringMatching(/webcam-\d+\.webm$/));
  await useLaptop(desk.videosFolder);
  expect(filesIn(folder)).toEqual(before);

  await desk.at(60).position(0, { price: undefined });
  await desk.at(72).scan({ detected: false });
  await desk.controller.stop();
  const [clip] = desk.store.getClips();
  expect(clip).toMatchObject({ symbol: "ES1!", durationSeconds: 80, hasGaps: false });
  expect(existsSync(clip!.webcamPath!)).toBe(true);
});

test("what is left of a trade in the folder into which all computers recorded is recovered by its own computer alone", async () => {
  const { desk } = await deskInTrade();
  const cache = captureCacheFolder(desk.videosFolder);
  const earlier = dirname(cache);
  renameSync(cameraFolder(desk.videosFolder), join(dirname(earlier), "Webcam"));
  cpSync(cache, earlier, { recursive: true });
  rmSync(cache, { recursive: true });
  await desk.relaunch();
  const left = filesIn(dirname(earlier));

  await useLaptop(desk.videosFolder);
  expect(filesIn(dirname(earlier))).toEqual(expect.arrayContaining(left));
  await expect(desk.controller.recoverOrphanedCaptures()).resolves.toBe(1);
  const [clip] = desk.store.getClips();
  expect(clip).toMatchObject({ symbol: "ES1!", quantity: 2, durationSeconds: 45 });
  expect(readFileSync(clip!.webcamPath!, "utf8")).toBe(String(desk.at(-20).now));
  expect(readdirSync(join(earlier, "manifests"))).toEqual([]);
});

test("a trade in which a computer broke down is recovered on the one that got its settings and videos", async () => {
  const { desk } = await deskInTrade();
  await desk.store.settled();
  const manifests = manifestsIn(captureCacheFolder(desk.videosFolder));
  const successor = open("successor", desk.videosFolder);
  cpSync(desk.folder, successor.folder, { recursive: true });
  await successor.relaunch();
  await expect(successor.controller.recoverOrphanedCaptures(), "while it may go on").resolves.toBe(0);
  for (const name of readdirSync(manifests)) utimesSync(join(manifests, name), 0, 0);
  await expect(successor.controller.recoverOrphanedCaptures()).resolves.toBe(1);
  const [clip] = successor.store.getClips();
  expect(clip).toMatchObject({ symbol: "ES1!", quantity: 2, durationSeconds: 45 });
  expect(readFileSync(clip!.webcamPath!, "utf8")).toBe(String(desk.at(-20).now));
});

test("a trade takes the place of what the cloud has of it, as another computer had taken it for lost", async () => {
  const { desk, sessionId } = await deskInTrade();
  const cloudSource = { accountId: "me", remote: true, downloadState: "pending" } as const;
  const id = clipIdForSession(sessionId);
  await desk.store.upsertClip(rawClip({ id, symbol: "RECOVERED", segments: [], cloudSource }));
  await desk.at(60).position(0, { price: undefined });
  await desk.at(72).scan({ detected: false });
  await desk.controller.stop();
  const [clip] = desk.store.getClips();
  expect(clip).toMatchObject({ id, symbol: "ES1!", durationSeconds: 80, status: "raw" });
  expect(clip).not.toHaveProperty("cloudSource");
});
