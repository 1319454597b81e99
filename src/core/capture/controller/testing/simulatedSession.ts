import { execFileSync } from "node:child_process";
import { mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";
import type { DesktopNotice } from "#contract/desktopApi.ts";
import { ClipStore, ClipVault, defaultClipsRoot, defaultStatePath } from "#core/library/index.ts";
import type { CaptureRegion } from "#model/captureRegion.ts";
import type { SegmentRef } from "#model/clip.ts";
import { createCaptureBackend } from "../../backend/index.ts";
import { CaptureController } from "../captureController.ts";
import { manifestFolder } from "../captureFolders.ts";

const ROOT = join(import.meta.dirname, "../../../../..");

/**
 * A running session with real parts: the simulated helper's process behind its backend, a library and clip folders.
 * `first` happens on the chart first; one process can play one scenario.
 */
export async function openSimulatedSession(
  first: object,
  region?: CaptureRegion,
  scenario: object = { width: 320, height: 180 },
) {
  const folder = mkdtempSync(join(tmpdir(), "velmora-session-"));
  const videosFolder = join(folder, "Videos");
  const program = await buildHelper();
  const scenarioFile = join(folder, "scenario.json");
  const steps: object[] = [];
  /** Makes the step happen on the chart now. */
  const play = (step: object) => {
    steps.push(step);
    writeFileSync(`${scenarioFile}.new`, JSON.stringify({ ...scenario, legibility: 1, steps }));
    // The helper may read it at any moment.
    renameSync(`${scenarioFile}.new`, scenarioFile);
  };
  play(first);
  process.env.VELMORA_SCENARIO = scenarioFile;

  const store = new ClipStore(defaultStatePath(folder));
  await store.updateSettings({ recordMode: "rolling", autoExportEnabled: false });
  const shell = { platform: "linux", systemVersion: "", packaged: false, version: "0" } as const;
  const backend = createCaptureBackend(
    { info: { ...shell, pageFolder: folder, pageAddress: "" }, folder: () => folder },
    { VELMORA_SIMULATED_CAPTURE: "win32", VELMORA_CAPTURE_HELPER: program },
  );
  const controller = new CaptureController(backend, store, undefined, {
    videosFolder,
    vault: new ClipVault(defaultClipsRoot(videosFolder)),
    closeHoldSeconds: 1,
  });
  const notices: DesktopNotice[] = [];
  controller.on("event", (event) => {
    if (event.type === "notice") notices.push(event.payload);
  });
  await controller.start({
    source: { id: "window:101", kind: "window", name: "NQ1! chart" },
    region,
    settings: { preRollSeconds: 1, postRollSeconds: 1, segmentSeconds: 1, bufferSeconds: 30 },
  });
  const close = async () => {
    await controller.stop().catch(() => {});
    await backend.dispose();
    await store.settled();
    for (const path of [folder, join(program, "..")]) rmSync(path, { recursive: true, force: true });
  };
  /** How many segments that began since this moment have been finished for a trade. */
  const keptSegments = (sinceMs = 0): number => {
    const folder = manifestFolder(videosFolder);
    return readdirSync(folder)
      .filter((name) => name.endsWith(".json") && !name.includes("unfinished"))
      .flatMap((name): SegmentRef[] => JSON.parse(readFileSync(join(folder, name), "utf8")).segments)
      .filter(({ startedAt }) => startedAt * 1000 >= sinceMs).length;
  };
  const killHelper = () => process.kill(backend.getIdentity()!.processId, "SIGKILL");
  return { store, controller, notices, play, keptSegments, killHelper, close };
}

/** Seconds of video that decode from fragments and their initialisation file. */
export function playableSeconds(segments: SegmentRef[]): number {
  const parts = [segments[0]!.initializationPath, ...segments.map(({ path }) => path)];
  const { streams } = JSON.parse(
    execFileSync(
      "ffprobe",
      [
        ...["-v", "error", "-count_frames", "-select_streams", "v"],
        ...["-show_entries", "stream=nb_read_frames,r_frame_rate", "-of", "json", "-"],
      ],
      { input: Buffer.concat(parts.map((path) => readFileSync(path))), encoding: "utf8" },
    ),
  );
  const [frames, per] = streams[0].r_frame_rate.split("/");
  return (streams[0].nb_read_frames * per) / frames;
}

/** The size of a fragment's pictures, such as "320x180". */
export function pictureSize({ initializationPath, path }: SegmentRef): string {
  const size = ["-v", "error", "-show_entries", "stream=width,height", "-of", "csv=p=0:s=x", "-"];
  const input = Buffer.concat([readFileSync(initializationPath), readFileSync(path)]);
  return execFileSync("ffprobe", size, { input, encoding: "utf8", timeout: 10_000 }).trim();
}

async function buildHelper(): Promise<string> {
  const outDir = join(ROOT, `.cache/simulated-helper-${process.pid}`);
  await build({
    configFile: false,
    root: ROOT,
    logLevel: "error",
    build: {
      ssr: true,
      target: "node20",
      outDir,
      rollupOptions: {
        input: { helper: "simulators/capture-helper/main.ts" },
        output: { entryFileNames: "[name].mjs" },
      },
    },
  });
  return join(outDir, "helper.mjs");
}
