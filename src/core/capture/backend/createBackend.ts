import { type SpawnOptions, spawn } from "node:child_process";
import { join } from "node:path";
import { IS_INSTALLED_BUILD } from "#core/common/index.ts";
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
  const { packaged, resourcesPath = "" } = shell.info;
  // A development run can speak with the helper as another system does, and with another program than ours.
  const pretended = IS_INSTALLED_BUILD ? undefined : environment.VELMORA_SIMULATED_CAPTURE;
  const script = IS_INSTALLED_BUILD ? undefined : environment.VELMORA_CAPTURE_HELPER;
  const platform =
    !packaged && (pretended === "win32" || pretended === "darwin") ? pretended : shell.info.platform;
  const program = (installed: string) =>
    packaged ? join(resourcesPath, "native", installed) : (script ?? join(import.meta.dirname, "helper.js"));
  const runScript = (path: string, args: string[], options: SpawnOptions) =>
    // Where the core runs in Electron, `execPath` is Electron, too. This makes it run the script as plain Node.
    spawn(process.execPath, [path, ...args], {
      ...options,
      env: { ...process.env, ELECTRON_RUN_AS_NODE: "1" },
    });

  if (platform === "darwin")
    return new MacCaptureBackend({
      platform,
      packaged,
      helperCandidates: [program("VelmoraMacHelper.app")],
      ...(!packaged && {
        isUsable: isFile,
        open: (path, args) => runScript(path, args, { stdio: ["ignore", "ignore", "pipe"] }),
      }),
    });
  if (platform === "win32")
    return new WindowsCaptureBackend({
      platform,
      packaged,
      helperCandidates: [program("VelmoraWinHelper.exe")],
      logFolder: shell.folder("logs"),
      resolveFfmpeg: () =>
        resolveBinary("ffmpeg", {
          platform: shell.info.platform,
          arch: process.arch,
          packaged,
          resourcesPath,
        }),
      spawnProcess: packaged ? spawn : runScript,
    });
  return new UnsupportedPlatformCaptureBackend(platform);
}
