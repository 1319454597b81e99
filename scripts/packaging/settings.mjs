/**
 * The settings of `npm run package`, all of them environment variables:
 *
 *   VELMORA_RELEASE_PROGRAMS        the folder with an ffmpeg and an ffprobe that need nothing else installed
 *   VELMORA_RELEASE_FEED            the HTTPS folder to which the contents of "dist/release" are uploaded
 *   CSC_LINK, CSC_KEY_PASSWORD      the signing certificate; on macOS CSC_NAME may name one in the keychain instead
 *   APPLE_KEYCHAIN_PROFILE          the notary's credentials; or APPLE_API_KEY…, or APPLE_ID…, as electron-builder reads them
 *   VELMORA_RELEASE_API_ORIGIN, VELMORA_RELEASE_SITE_ORIGIN, VELMORA_RELEASE_MEDIA_ORIGINS,
 *   VELMORA_RELEASE_UPLOAD_ORIGINS  another service than the usual one; lists are parted by commas
 *   VELMORA_RELEASE_PARTNER_URL     where the overview's offer leads
 */
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { findOnPath, root } from "../setup.mjs";

const { env } = process;

export const MEDIA_PROGRAMS = ["ffmpeg", "ffprobe"];
/** Stands in every Node that can be made a program of its own. */
export const NODE_FUSE = "NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2";

const [major, minor] = process.versions.node.split(".").map(Number);
/** Makes a program deaf to NODE_OPTIONS and to the signal that opens a debugger; absent where this Node cannot. */
export const CLOSED_PROGRAM =
  major > 24 || minor >= { 22: 20, 24: 7 }[major]
    ? { execArgv: ["--disable-sigusr1"], execArgvExtension: "none" }
    : undefined;

export const executable = (name) => (process.platform === "win32" ? `${name}.exe` : name);
export const mediaProgram = (name) =>
  env.VELMORA_RELEASE_PROGRAMS ? join(env.VELMORA_RELEASE_PROGRAMS, executable(name)) : findOnPath(name);

/** One sentence for everything that stands in the way. */
export async function missingSettings(platform, trial) {
  const { runnerImport } = await import("vite");
  const { module } = await runnerImport(join(root, "src/core/common/deployment.ts"));
  const missing = [];
  try {
    module.readDeployment(env);
  } catch (error) {
    missing.push(error.message);
  }
  for (const path of MEDIA_PROGRAMS.map(mediaProgram))
    if (!existsSync(path))
      missing.push(`${path} is missing: VELMORA_RELEASE_PROGRAMS must hold ffmpeg and ffprobe.`);
    else if (!trial && needsLibraries(path))
      missing.push(
        `${path} needs libraries that other computers lack: VELMORA_RELEASE_PROGRAMS must hold a static build.`,
      );
  const lacking = existsSync(mediaProgram("ffmpeg")) ? lackingAbilities(mediaProgram("ffmpeg")) : [];
  if (lacking.length > 0)
    missing.push(`${mediaProgram("ffmpeg")} lacks ${lacking.join(", ")}, which exports need.`);
  if (
    platform !== "linux" &&
    (!readFileSync(process.execPath).includes(NODE_FUSE) || needsLibraries(process.execPath))
  )
    missing.push("The capture helper cannot be made of this Node: use the one from nodejs.org.");
  return trial ? missing : [...missing, ...missingForRelease(platform)];
}

function missingForRelease(platform) {
  const notarises = env.APPLE_KEYCHAIN_PROFILE || env.APPLE_API_KEY || env.APPLE_ID;
  const signs = env.CSC_LINK || (platform === "darwin" && env.CSC_NAME);
  const missing = [
    !env.VELMORA_RELEASE_PROGRAMS &&
      "Set VELMORA_RELEASE_PROGRAMS to a folder with static builds of ffmpeg and ffprobe.",
    platform !== "linux" &&
      !env.VELMORA_RELEASE_FEED?.startsWith("https://") &&
      "Set VELMORA_RELEASE_FEED to the HTTPS address from which installed builds fetch their updates.",
    platform !== "linux" &&
      !signs &&
      "Set CSC_LINK and CSC_KEY_PASSWORD to the signing certificate and its password.",
    platform === "darwin" &&
      !notarises &&
      "Set APPLE_KEYCHAIN_PROFILE to the credentials for Apple's notary service.",
    platform === "darwin" &&
      !CLOSED_PROGRAM &&
      "Package with Node 22.20, 24.7 or newer: a helper made of this Node would run others' code under its Screen Recording grant.",
  ].filter(Boolean);
  return missing.length > 0
    ? [...missing, "For a build to try on this computer alone: npm run package -- --trial"]
    : [];
}

function lackingAbilities(ffmpeg) {
  const run = (...args) => spawnSync(ffmpeg, args, { encoding: "utf8", timeout: 60_000 });
  const known = ["-encoders", "-filters", "-protocols"].flatMap((kind) => run(kind).stdout.split(/\s+/));
  const lacking = ["libx264", "aac", "drawtext", "subtitles", "concatf"].filter(
    (name) => !known.includes(name),
  );
  // Some builds have the filter and no means to find a font.
  const draw = "-f lavfi -i color=s=64x64 -vf drawtext=font=Arial:text=A -frames:v 1 -f null -".split(" ");
  if (lacking.length === 0 && run(...draw).status !== 0) lacking.push("fonts by name");
  return lacking;
}

/** What Homebrew installs is tied to Homebrew's libraries. */
function needsLibraries(program) {
  if (process.platform !== "darwin") return false;
  const { stdout } = spawnSync("otool", ["-L", program], { encoding: "utf8" });
  return /^\t(?!\/usr\/lib\/|\/System\/)/m.test(stdout ?? "");
}
