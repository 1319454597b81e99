/**
 * The settings of `npm run package`, all of them environment variables:
 *
 *   VELMORA_RELEASE_PROGRAMS        the folder with an ffmpeg and an ffprobe that need nothing else installed, and a
 *                                   folder "licences" with the licence texts of both and of Node
 *   VELMORA_RELEASE_FEED            the HTTPS folder to which the contents of "dist/release" are uploaded
 *   CSC_LINK, CSC_KEY_PASSWORD      the signing certificate; on macOS CSC_NAME may name one in the keychain instead
 *   VELMORA_RELEASE_CERTIFICATE     on Windows, the subject of a certificate whose key lies in a device
 *   VELMORA_RELEASE_AZURE_SIGNING   or a certificate in the cloud: "publisher, endpoint, account, profile", with the
 *                                   AZURE_… variables by which one signs in there
 *   APPLE_KEYCHAIN_PROFILE          the notary's credentials; or APPLE_API_KEY…, or APPLE_ID…, as electron-builder reads them
 *   VELMORA_RELEASE_API_ORIGIN, VELMORA_RELEASE_SITE_ORIGIN, VELMORA_RELEASE_MEDIA_ORIGINS,
 *   VELMORA_RELEASE_UPLOAD_ORIGINS  another service than the usual one; lists are parted by commas
 *   VELMORA_RELEASE_PARTNER_URL     where the overview's offer leads
 */
import { spawnSync } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { findOnPath, lackingAbilities, root } from "../setup.mjs";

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

export const LICENCES = join(env.VELMORA_RELEASE_PROGRAMS ?? "", "licences");

/** What electron-builder signs Windows programs with, besides the certificates of CSC_LINK. */
export function windowsCertificate() {
  // The publisher's name may hold commas.
  const inCloud =
    /^(?<publisherName>.+), *(?<endpoint>.+), *(?<codeSigningAccountName>.+), *(?<certificateProfileName>.+)$/.exec(
      env.VELMORA_RELEASE_AZURE_SIGNING ?? "",
    );
  if (inCloud) return { azureSignOptions: { ...inCloud.groups } };
  const certificateSubjectName = env.VELMORA_RELEASE_CERTIFICATE;
  return certificateSubjectName ? { signtoolOptions: { certificateSubjectName } } : undefined;
}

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
  const signs = env.CSC_LINK || (platform === "darwin" ? env.CSC_NAME : windowsCertificate());
  const missing = [
    !env.VELMORA_RELEASE_PROGRAMS &&
      "Set VELMORA_RELEASE_PROGRAMS to a folder with static builds of ffmpeg and ffprobe.",
    !existsSync(LICENCES) &&
      'Put the licence texts of ffmpeg and Node into the folder "licences" of VELMORA_RELEASE_PROGRAMS.',
    platform !== "linux" &&
      !env.VELMORA_RELEASE_FEED?.startsWith("https://") &&
      "Set VELMORA_RELEASE_FEED to the HTTPS address from which installed builds fetch their updates.",
    platform !== "linux" &&
      !signs &&
      `Set CSC_LINK and CSC_KEY_PASSWORD to the signing certificate and its password${platform === "win32" ? ", or VELMORA_RELEASE_CERTIFICATE or VELMORA_RELEASE_AZURE_SIGNING" : ""}.`,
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

/** Whether a program needs libraries that other computers lack, as those that Homebrew installs do. */
function needsLibraries(program) {
  if (process.platform !== "darwin") return false;
  const { stdout } = spawnSync("otool", ["-L", program], { encoding: "utf8" });
  return /^\t(?!\/usr\/lib\/|\/System\/)/m.test(stdout ?? "");
}
