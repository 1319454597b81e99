import { type SpawnOptions, spawn } from "node:child_process";
import { join } from "node:path";
import type { Shell } from "#desktop/shell.ts";
import { isFile, resolveBinary } from "../media/binaries.ts";
import { MacCaptureBackend } from "./macBackend.ts";
import type { CaptureBackend } from "./types.ts";
import { UnsupportedPlatformCaptureBackend } from "./unsupportedBackend.ts";
import { WindowsCaptureBackend } from "./windowsBackend.ts";

/** The capture helper's handle for this operating system. */
export function createCaptureBackend(
  shell: Pick<Shell, "info" | "folder">,
  environment: NodeJS.ProcessEnv = process.env,
): CaptureBackend {
  const { platform, packaged, resourcesPath = "" } = shell.info;
  const simulated = packaged ? undefined : simulatedHelper(environment);
  if (simulated) return createSimulatedBackend(simulated, shell.folder("logs"));

  const helperCandidates = (installed: string, built: string) =>
    packaged
      ? [join(resourcesPath, "native", installed)]
      : [join(import.meta.dirname, built), join(process.cwd(), built)];
  if (platform === "darwin")
    return new MacCaptureBackend({
      platform,
      packaged,
      helperCandidates: helperCandidates("VelmoraMacHelper.app", "native/macos/dist/VelmoraMacHelper.app"),
    });
  if (platform === "win32")
    return new WindowsCaptureBackend({
      platform,
      packaged,
      helperCandidates: helperCandidates("VelmoraWinHelper.exe", "native/windows/dist/VelmoraWinHelper.exe"),
      ocrFolder: packaged ? join(resourcesPath, "ocr") : join(import.meta.dirname, "native/windows/ocr-dist"),
      logFolder: shell.folder("logs"),
      resolveFfmpeg: () => resolveBinary("ffmpeg", { platform, arch: process.arch, packaged, resourcesPath }),
    });
  return new UnsupportedPlatformCaptureBackend(platform);
}

interface SimulatedHelper {
  platform: "win32" | "darwin";
  program: string;
}

/** Development only: a program that plays the helper of another operating system. */
function simulatedHelper(environment: NodeJS.ProcessEnv): SimulatedHelper | undefined {
  const { VELMORA_SIMULATED_CAPTURE: platform, VELMORA_CAPTURE_HELPER: program } = environment;
  return program && (platform === "win32" || platform === "darwin") ? { platform, program } : undefined;
}

function createSimulatedBackend({ platform, program }: SimulatedHelper, logFolder: string): CaptureBackend {
  const run = (args: string[], options: SpawnOptions) => spawn(process.execPath, [program, ...args], options);
  const common = { platform, packaged: false, helperCandidates: [program] };
  if (platform === "darwin")
    return new MacCaptureBackend({
      ...common,
      isUsable: isFile,
      open: (_, args) => run(args, { stdio: ["ignore", "ignore", "pipe"] }),
    });
  return new WindowsCaptureBackend({
    ...common,
    logFolder,
    ocrFolder: logFolder,
    resolveFfmpeg: () =>
      resolveBinary("ffmpeg", { platform: process.platform, arch: process.arch, packaged: false }),
    spawnProcess: (_, args, options) => run(args, options),
  });
}
