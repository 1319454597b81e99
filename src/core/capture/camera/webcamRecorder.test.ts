import { execFile } from "node:child_process";
import { copyFileSync, existsSync, mkdtempSync, readdirSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { ffmpegOutput } from "#core/render/testing/testFootage.ts";
import { createChromiumShell } from "#desktop/chromium/index.ts";
import type { Shell, ShellWindow, WindowOptions } from "#desktop/shell.ts";
import { simulatedCameraShell } from "../controller/testing/simulatedCameraPage.ts";
import { findCameraRecording } from "./cameraFiles.ts";
import { WEBCAM_PARTITION } from "./hiddenPage.ts";
import { PRESENCE_FILE } from "./presence.ts";
import { WebcamRecorder } from "./webcamRecorder.ts";

const written = vi.hoisted((): import("node:fs").WriteStream[] => []);
vi.mock("node:fs", async (original) => {
  const fs = await original<typeof import("node:fs")>();
  const createWriteStream = (path: string) => {
    written.push(fs.createWriteStream(path));
    return written.at(-1);
  };
  return { ...fs, createWriteStream };
});

let home: string;
let folder: string;
let shell: Shell;
/** The hidden pages, newest last. */
const pages: ShellWindow[] = [];

/** A quarter as wide and high as was asked for: on a busy machine a camera waits for the encoder. */
const SMALL_PICTURES = `{
  const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
  navigator.mediaDevices.getUserMedia = (wanted) => {
    for (const side of [wanted.video?.width, wanted.video?.height]) if (side?.ideal) side.ideal /= 4;
    return open(wanted);
  };
}`;

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), "velmora-camera-"));
  vi.stubEnv("VELMORA_HOME", home);
  shell = createChromiumShell({
    name: "Velmora",
    version: "1",
    packaged: false,
    pageFolder: home,
    headless: true,
    // Encoding more pictures a second would only keep the machine busy.
    chromiumArguments: ["--use-fake-device-for-media-stream=device-count=2,fps=10"],
  });
  // The browser of the camera pages stays as long as one of them is open; no test waits for its start.
  const first = { title: "", width: 9, height: 9, partition: WEBCAM_PARTITION, hiddenPage: true };
  await shell.createWindow(first).loadDocument("<title>Camera</title>");
  const createWindow = shell.createWindow.bind(shell);
  shell.createWindow = (options: WindowOptions) => {
    const window = createWindow(options);
    const load = window.loadDocument.bind(window);
    window.loadDocument = (page) => load(`<script>${SMALL_PICTURES}</script>${page}`);
    pages.push(window);
    return window;
  };
});
beforeEach(() => {
  folder = mkdtempSync(join(home, "recordings-"));
});
afterAll(async () => {
  for (const page of shell.windows()) page.destroy();
  await removeFolder(home);
});

const ON = { cameraEnabled: true, microphoneEnabled: true };
const input = (wishes: object = {}, other: object = {}) => ({
  wanted: () => ({ ...ON, ...wishes }),
  outputDirectory: folder,
  isKept: () => true,
  now: Date.now,
  ...other,
});

const recordings = () => readdirSync(folder).filter((name) => name !== PRESENCE_FILE);

const run = promisify(execFile);
const factsOf = async (path: string, ...wanted: string[]) =>
  (await run("ffprobe", ["-v", "error", "-of", "csv=p=0", ...wanted, path])).stdout.trim().split("\n");
const streamsOf = (path: string) => factsOf(path, "-show_entries", "stream=codec_type");

const firstPictures = (camera: WebcamRecorder) =>
  expect.poll(() => camera.getState().bytesWritten).toBeGreaterThan(1000);

const firstSeconds = (camera: WebcamRecorder) =>
  expect.poll(() => statSync(camera.getState().path!).size).toBeGreaterThan(50_000);

/**
 * When the last of its picture or sound begins; a recording that still grows has no length of its own. A busy machine makes
 * the test's camera wait, but not its microphone.
 */
async function secondsOf(path: string): Promise<number> {
  const times = await factsOf(path, "-show_entries", "packet=pts_time");
  return Math.max(...times.filter(Boolean).map(Number.parseFloat));
}

const seconds = (count: number) => new Promise((resolve) => setTimeout(resolve, count * 1000));

/** The highest of the sound's samples, of 32767. */
async function loudest(path: string, ...part: string[]): Promise<number> {
  const sound = await ffmpegOutput("-i", path, ...part, "-vn", "-ac", "1", "-f", "s16le");
  let peak = 0;
  for (let at = 0; at < sound.length; at += 2) peak = Math.max(peak, Math.abs(sound.readInt16LE(at)));
  return peak;
}

test("camera and microphone land in one file, and a clip finds its place in it", async () => {
  const camera = new WebcamRecorder(shell);
  const before = Date.now();
  const state = await camera.start(input());
  expect(state).toMatchObject({ status: "recording", audio: "recording", width: 320, height: 180 });
  expect(state.deviceLabel).toContain("fake_device");
  await firstPictures(camera);

  const facts = (await findCameraRecording(folder, before - 2_000, Date.now()))!;
  expect(facts).toMatchObject({ webcamPath: state.path, webcamHasAudio: true });
  expect(facts.webcamOffsetSeconds).toBeGreaterThanOrEqual(2);
  await expect(camera.listCameraDevices()).rejects.toThrow(
    "Stop the current session before changing cameras.",
  );

  const stopped = await camera.stop();
  expect(stopped).toMatchObject({ status: "stopped", path: facts.webcamPath });
  expect(stopped.bytesWritten).toBe(statSync(facts.webcamPath).size);
  expect((await streamsOf(facts.webcamPath)).sort()).toEqual(["audio", "video"]);
});

test("what a clip copies while the camera goes on holds every second up to its end", async () => {
  const camera = new WebcamRecorder(shell);
  const { path } = await camera.start(input());
  await firstPictures(camera);
  await seconds(0.6);
  const clipEnd = Date.now();
  await camera.savedUntil(clipEnd);
  const copy = join(folder, "copy.webm");
  copyFileSync(path!, copy);
  await camera.stop();
  const secondsAfterClip = (Date.now() - clipEnd) / 1000;
  expect(await secondsOf(copy)).toBeGreaterThan((await secondsOf(path!)) - secondsAfterClip);
});

/** What clips are told of everything that was recorded since then. */
const presenceSince = async (begun: number) => {
  const { filmed, voiced, webcamPath } = (await findCameraRecording(folder, begun, Date.now()))!;
  return { filmed, voiced, webcamPath };
};
const near = (second: number) => expect.closeTo(second, 0);

test("the file goes on in silence while the microphone is off, and clips say so", async () => {
  const camera = new WebcamRecorder(shell);
  const wanted = { ...ON };
  const { path, startedAtMs: begun = 0 } = await camera.start(input({}, { wanted: () => wanted }));
  const turn = async (isOn: boolean) => {
    await seconds(3);
    wanted.microphoneEnabled = isOn;
    camera.follow();
    expect(camera.getState().audio).toBe(isOn ? "recording" : "disabled");
    return (Date.now() - begun) / 1000;
  };
  const off = await turn(false);
  const on = await turn(true);
  await seconds(3);
  await camera.savedUntil(Date.now());
  expect(await presenceSince(begun)).toEqual({
    webcamPath: path,
    filmed: undefined,
    voiced: [
      { start: near(0), end: near(off) },
      { start: near(on), end: expect.any(Number) },
    ],
  });
  await camera.stop();
  expect(await loudest(path!, "-t", `${off - 0.3}`)).toBeGreaterThan(1000);
  expect(await loudest(path!, "-ss", `${off + 0.3}`, "-t", `${on - off - 0.6}`)).toBeLessThan(99);
  expect(await loudest(path!, "-ss", `${on + 0.3}`)).toBeGreaterThan(1000);
});

test("a clip finds its file by the session's clock, also after the system's was set", async () => {
  const { shell: simulated, pages: simulatedPages } = simulatedCameraShell();
  const camera = new WebcamRecorder(simulated);
  const hour = 3_600_000;
  const { path, startedAtMs = 0 } = await camera.start(input({}, { now: () => Date.now() + hour }));
  simulatedPages[0]!.record(1, 2000);
  await firstPictures(camera);
  await seconds(0.1);
  camera.beginNewFile();
  simulatedPages[0]!.record(2, 2000);
  const begunAnew = camera.getState().startedAtMs!;
  await camera.stop();
  const found = await findCameraRecording(folder, startedAtMs, begunAnew);
  expect(found).toMatchObject({ webcamPath: path });
});

test("a camera that stalls costs its picture, not the voice, and films again once it gives pictures", async () => {
  const camera = new WebcamRecorder(shell);
  const { path, startedAtMs: begun = 0 } = await camera.start(input());
  await firstSeconds(camera);
  const processes = (await run("ps", ["-eo", "pid,args"])).stdout.split("\n");
  const isCamera = (line: string) => line.includes("VideoCaptureService") && line.includes(home);
  const pid = Number.parseInt(processes.find(isCamera)!, 10);
  const stalled = (Date.now() - begun) / 1000;
  process.kill(pid, "SIGSTOP");
  try {
    await expect
      .poll(() => camera.getState())
      .toMatchObject({
        status: "failed",
        message: "Velmora stopped recording the camera: It gives no pictures.",
        audio: "recording",
      });
    await seconds(2);
    const spoken = Date.now();
    await camera.savedUntil(spoken);
    expect(await secondsOf(path!)).toBeGreaterThan((spoken - begun) / 1000 - 1);
  } finally {
    process.kill(pid, "SIGCONT");
  }
  await expect.poll(() => camera.getState().status).toBe("recording");
  expect(camera.getState().message).toBeUndefined();
  const back = (Date.now() - begun) / 1000;
  await seconds(2);
  expect(await presenceSince(begun)).toEqual({
    webcamPath: path,
    filmed: [
      { start: 0, end: near(stalled) },
      { start: near(back), end: expect.any(Number) },
    ],
    voiced: undefined,
  });
  await camera.stop();
  expect(await loudest(path!, "-ss", `${stalled + 1}`, "-t", "2")).toBeGreaterThan(1000);
});

/** Unplugs the first device of this kind four seconds after it was opened, for as long as the test needs. */
const unplugging = (kind: "audio" | "video", prepare = "") =>
  disturbed(`
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
    let isAway = false;
    let wasAway = false;
    navigator.mediaDevices.getUserMedia = async (wanted) => {
      if (!wanted.${kind}) return open(wanted);
      if (isAway) throw new DOMException("Requested device not found", "NotFoundError");
      ${prepare}
      const stream = await open(wanted);
      const unplug = () => {
        isAway = wasAway = true;
        for (const track of stream.getTracks()) track.stop();
        setTimeout(() => { isAway = false; }, 5000);
      };
      if (!wasAway) setTimeout(unplug, 4000);
      return stream;
    };`);

test("a webcam that is unplugged costs its picture, not the voice, and no other one films in its place", async () => {
  const chooseSecond = `
    const cameras = (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === "videoinput");
    if (!wasAway) wanted = { video: { deviceId: { exact: cameras[1].deviceId } } };
    Object.assign(wanted.video, { width: 320, height: 240 });`;
  const camera = new WebcamRecorder(unplugging("video", chooseSecond));
  const { deviceLabel, path, startedAtMs: begun = 0 } = await camera.start(input());
  await expect
    .poll(() => camera.getState())
    .toMatchObject({
      status: "failed",
      message: "Velmora stopped recording the camera: The camera disconnected or access was revoked.",
      audio: "recording",
    });
  const away = (Date.now() - begun) / 1000;
  await expect.poll(() => camera.getState()).toMatchObject({ status: "recording", deviceLabel, path });
  const back = (Date.now() - begun) / 1000;
  expect(back).toBeGreaterThan(away + 4);
  await seconds(2);
  expect(await presenceSince(begun)).toMatchObject({
    filmed: [{ start: 0, end: near(away) }, { start: near(back) }],
    voiced: undefined,
  });
  await camera.stop();
  expect(await loudest(path!, "-ss", `${away + 1}`, "-t", "3")).toBeGreaterThan(1000);
  const sizes = await factsOf(path!, "-select_streams", "v", "-show_entries", "frame=width,height");
  expect(new Set(sizes), "also where black stands in for the camera").toEqual(new Set(["320,240"]));
});

test("the voice is recorded where there is no camera at all, also in the first session", async () => {
  await removeFolder(folder);
  const camera = new WebcamRecorder(shell);
  const gone = { id: "forgotten", label: "Gone" };
  const state = await camera.start(input({ cameraDevice: gone }));
  expect(state).toMatchObject({
    status: "unavailable",
    message:
      "Velmora could not start the camera: Error: Selected camera is unavailable. Choose a camera again in Capture setup.",
    audio: "recording",
  });
  await seconds(3);
  await camera.savedUntil(Date.now());
  expect(await presenceSince(state.startedAtMs!)).toMatchObject({ filmed: [], voiced: undefined });
  await camera.stop();
  expect(await loudest(state.path!)).toBeGreaterThan(1000);
});

/** The next camera page runs this first. */
function disturbed(script: string): Shell {
  const disturbed: Shell = Object.assign(Object.create(shell) as Shell, {
    createWindow: (options: WindowOptions) => {
      const window = shell.createWindow(options);
      const load = window.loadDocument.bind(window);
      window.loadDocument = (page) => load(`<script>${script}</script>${page}`);
      disturbed.createWindow = shell.createWindow;
      return window;
    },
  });
  return disturbed;
}

test("a microphone that was unplugged is heard again once it is back, and no clip claims the sound it lacks", async () => {
  const camera = new WebcamRecorder(unplugging("audio"));
  const { path, startedAtMs: begun = 0 } = await camera.start(input());
  await expect.poll(() => camera.getState().audio).toBe("failed");
  expect(camera.getState().audioMessage).toBe(
    "Microphone recording stopped: The microphone disconnected or access was revoked.",
  );
  const away = (Date.now() - begun) / 1000;
  await expect.poll(() => camera.getState().audio).toBe("recording");
  expect(camera.getState().audioMessage).toBeUndefined();
  const back = (Date.now() - begun) / 1000;
  await seconds(3);
  expect(await presenceSince(begun)).toMatchObject({
    filmed: undefined,
    voiced: [{ end: near(away) }, { start: near(back) }],
  });
  await camera.stop();
  expect(await loudest(path!, "-ss", `${away + 0.5}`, "-t", `${back - away - 1}`)).toBeLessThan(99);
  expect(await loudest(path!, "-ss", `${back + 0.5}`)).toBeGreaterThan(1000);
});

test("where a headset dies, another microphone hears on at once, or as soon as it may", async () => {
  const camera = new WebcamRecorder(
    disturbed(`
      const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices);
      navigator.mediaDevices.getUserMedia = async (wanted) => {
        const stream = await open(wanted);
        if (wanted.audio) window.headset = stream.getTracks()[0];
        return stream;
      };
      const later = setTimeout;
      window.setTimeout = (act, ms) => ms < 1000 && later(act, ms);`),
  );
  const wishes = { ...ON };
  const { startedAtMs: begun = 0 } = await camera.start(input({}, { wanted: () => wishes }));
  const isHeardAgain = async (times: number) =>
    expect.poll(async () => (await presenceSince(begun)).voiced).toHaveLength(1 + times);
  const putHeadsetAway = () => pages.at(-1)!.run("headset.stop()");
  await seconds(3);
  await putHeadsetAway();
  await isHeardAgain(1);

  wishes.microphoneEnabled = false;
  camera.follow();
  await seconds(0.5);
  await putHeadsetAway();
  await seconds(0.5);
  wishes.microphoneEnabled = true;
  camera.follow();
  await isHeardAgain(2);
  await camera.stop();
});

test("a recording goes on in another file when the computer has slept", async () => {
  const sleepy = disturbed(`
    const [now, start] = [Date.now, MediaRecorder.prototype.start];
    MediaRecorder.prototype.start = function (...settings) {
      let pieces = 0;
      this.addEventListener("dataavailable", ({ data }) => {
        if (data.size > 0 && ++pieces === 3) Date.now = () => now() + 3_600_000;
      });
      start.apply(this, settings);
    };`);
  const camera = new WebcamRecorder(sleepy);
  let sleptMs = 0;
  const { path } = await camera.start(input({}, { now: () => Date.now() + sleptMs }));
  await firstPictures(camera);
  await seconds(3);
  expect(camera.getState().path, "its clock was only set forward").toBe(path);
  sleptMs = 3_600_000;
  await expect
    .poll(() => camera.getState())
    .toMatchObject({ status: "recording", path: expect.not.stringContaining(path!) });
  await firstPictures(camera);
  await camera.stop();
  expect(recordings()).toHaveLength(2);
  expect(await secondsOf(path!)).toBeGreaterThan(1);
});

test("after some minutes the camera goes on in another file, and misses nothing between them", async () => {
  const camera = new WebcamRecorder(shell);
  let passedMs = 0;
  const { path, startedAtMs } = await camera.start(input({}, { now: () => Date.now() + passedMs }));
  await firstPictures(camera);
  expect(camera.isFileLong).toBe(false);
  passedMs = 600_000;
  expect(camera.isFileLong).toBe(true);
  const files = recordings().length;
  for (const _ of [1, 2]) camera.beginNewFile();
  await expect.poll(() => camera.getState().path).not.toBe(path);
  expect(camera.isFileLong).toBe(false);
  await firstSeconds(camera);
  expect(recordings()).toHaveLength(files + 1);
  const { path: next, startedAtMs: renewedAtMs } = await camera.stop();
  expect(await secondsOf(path!)).toBeCloseTo((renewedAtMs! - passedMs - startedAtMs!) / 1000, 0);
  expect(await secondsOf(next!)).toBeGreaterThan(0.9);
  expect(await loudest(next!)).toBeGreaterThan(1000);
});

test("what the camera sees reaches the disk only once it is kept, then from a while before on", async () => {
  const camera = new WebcamRecorder(shell);
  let isKept = false;
  let passedMs = 0;
  const { path } = await camera.start(input({}, { isKept: () => isKept, now: () => Date.now() + passedMs }));
  const waitingBytes = () => written.at(-1)!.writableLength;
  const nextFile = async () => {
    const { path: last } = camera.getState();
    await expect.poll(waitingBytes).toBeGreaterThan(1000);
    passedMs += 30_000;
    expect(camera.isFileLong).toBe(true);
    camera.beginNewFile();
    await expect.poll(() => camera.getState().path).not.toBe(last);
    return camera.getState().path!;
  };
  const second = await nextFile();
  const third = await nextFile();
  const sizes = () => [path!, second, third].map((file) => statSync(file).size > 0);
  await seconds(2);
  expect(sizes()).toEqual([false, false, false]);
  expect(camera.getState().bytesWritten).toBe(0);
  isKept = true;
  await expect.poll(sizes).toEqual([false, true, true]);
  await camera.stop();
  for (const file of [second, third]) expect(await secondsOf(file)).toBeGreaterThan(0.9);

  isKept = false;
  const { path: unwanted } = await camera.start(input({}, { isKept: () => isKept }));
  await expect.poll(waitingBytes).toBeGreaterThan(1000);
  await camera.stop();
  expect(statSync(unwanted!).size).toBe(0);
});

test("a microphone that is switched on in a session without one is heard from then on", async () => {
  const camera = new WebcamRecorder(shell);
  const wanted = { ...ON, microphoneEnabled: false };
  const { path, startedAtMs: begun = 0 } = await camera.start(input({}, { wanted: () => wanted }));
  expect(camera.getState().audio).toBe("disabled");
  await seconds(3);
  expect(await findCameraRecording(folder, begun, Date.now())).toMatchObject({ webcamHasAudio: false });
  wanted.microphoneEnabled = true;
  camera.follow();
  const on = (Date.now() - begun) / 1000;
  await expect.poll(() => camera.getState().audio).toBe("recording");
  await seconds(3);
  expect(await presenceSince(begun)).toMatchObject({ webcamPath: path, voiced: [{ start: near(on) }] });
  await camera.stop();
  expect(await loudest(path!, "-t", `${on - 0.2}`)).toBeLessThan(99);
  expect(await loudest(path!, "-ss", `${on}`)).toBeGreaterThan(1000);
});

test("a chosen camera is found again by its name when its id has changed", async () => {
  const camera = new WebcamRecorder(shell);
  const devices = await camera.listCameraDevices();
  expect(devices).toHaveLength(2);
  const cameraDevice = { id: "forgotten", label: devices[1]!.label };
  const state = await camera.start(input({ cameraDevice, microphoneEnabled: false }));
  expect(state).toMatchObject({ status: "recording", audio: "disabled", deviceLabel: cameraDevice.label });
  await firstPictures(camera);
  await camera.stop();
  await camera.deleteRecordings(folder, () => true);
  expect(recordings()).toEqual([]);

  onTestFinished(() => void camera.stop());
  const gone = { id: "forgotten", label: "Gone" };
  expect(await camera.start(input({ cameraDevice: gone, microphoneEnabled: false }))).toMatchObject({
    status: "unavailable",
    message:
      "Velmora could not start the camera: Error: Selected camera is unavailable. Choose a camera again in Capture setup.",
  });
  expect(recordings()).toEqual([]);
});

test.each([
  ["its page died", () => pages.at(-1)!.destroy(), "recording the camera: The camera page stopped: "],
  ["its disk was away", () => written.at(-1)!.destroy(new Error("EIO")), "writing the camera recording: EIO"],
])("a camera records again in another file after %s, unless it is stopped", async (_, disturb, reason) => {
  const camera = new WebcamRecorder(shell);
  const { path } = await camera.start(input());
  await firstPictures(camera);
  disturb();
  await expect
    .poll(() => camera.getState())
    .toMatchObject({ status: "recording", audio: "recording", path: expect.not.stringContaining(path!) });
  await firstPictures(camera);
  expect(await streamsOf(path!)).toContain("video");

  disturb();
  await expect.poll(() => camera.getState().status).toBe("failed");
  const message = expect.stringContaining(`Velmora stopped ${reason}`);
  expect(await camera.stop()).toMatchObject({ status: "failed", message });
  await seconds(3);
  expect(camera.getState().status).toBe("failed");
});

test.each(["records", "has failed"])("a camera that %s stays off once it is switched off", async (state) => {
  const camera = new WebcamRecorder(shell);
  const wanted = { ...ON };
  await camera.start(input({}, { wanted: () => wanted }));
  if (state === "has failed") {
    pages.at(-1)!.destroy();
    await expect.poll(() => camera.getState().status).toBe("failed");
  }
  wanted.cameraEnabled = false;
  camera.follow();
  await seconds(3);
  expect(camera.getState().status).toBe("disabled");
  expect(pages.at(-1)!.isDestroyed()).toBe(true);
  expect(recordings()).toHaveLength(1);
});

test("only recordings that nobody wants are deleted, and never the one that grows", async () => {
  for (const name of ["webcam-1.webm", "webcam-2.webm", "notes.webm"]) writeFileSync(join(folder, name), "");
  const camera = new WebcamRecorder(shell);
  const { path } = await camera.start(input());
  await camera.deleteRecordings(folder, (file) => file !== join(folder, "webcam-2.webm"));
  expect(recordings().sort()).toEqual(["notes.webm", "webcam-2.webm", basename(path!)].sort());
  expect(await camera.start(input({ cameraEnabled: false }))).toEqual({
    status: "disabled",
    audio: "disabled",
    bytesWritten: 0,
  });
});

describe("permissions", () => {
  const asking = (platform: string, camera: string, microphone: string): Shell =>
    Object.assign(Object.create(shell) as Shell, {
      info: { ...shell.info, platform },
      mediaAccessStatus: (kind: string) => (kind === "camera" ? camera : microphone),
      askForMediaAccess: async () => false,
    });

  test.each([
    ["darwin", "denied", /^Camera access is turned off for Velmora, .* → Privacy & Security → Camera/],
    ["darwin", "not-determined", /^Camera access was declined, /],
    ["win32", "denied", /"Let desktop apps access your camera" - then start capture again\.$/],
  ])("on %s a camera that is %s is left alone", async (platform, status, message) => {
    const camera = new WebcamRecorder(asking(platform, status, "granted"));
    const state = await camera.start(input());
    expect(state.status).toBe("denied");
    expect(state.message).toMatch(message);
    expect(existsSync(join(folder, "webcam"))).toBe(false);
  });

  test("a camera that the user has not answered for yet is stopped at once", async () => {
    const unanswered = asking("darwin", "not-determined", "granted");
    unanswered.askForMediaAccess = () => new Promise(() => {});
    const camera = new WebcamRecorder(unanswered);
    const listed = expect(camera.listCameraDevices()).rejects.toThrow("The camera is not wanted any longer.");
    await camera.stop();
    await listed;
    const started = camera.start(input());
    await seconds(0.1);
    expect(await camera.stop()).toMatchObject({ status: "disabled" });
    expect(await started).toMatchObject({ status: "disabled" });
    expect(recordings()).toEqual([]);
  });

  test("a refused microphone costs the sound, not the camera", async () => {
    const camera = new WebcamRecorder(asking("darwin", "granted", "denied"));
    const state = await camera.start(input());
    expect(state).toMatchObject({ status: "recording", audio: "denied" });
    expect(state.audioMessage).toContain("your camera is recorded without sound");
    await firstPictures(camera);
    await camera.dispose();
    expect(await streamsOf(state.path!)).toEqual(["video"]);
  });
});
