import { readFileSync } from "node:fs";
import { join } from "node:path";
import { validateConfiguration } from "app-builder-lib/out/util/config/config.js";
import { root } from "../setup.mjs";
import { windowsCertificate } from "./settings.mjs";

const entitlements = join(root, "scripts/packaging/entitlements.plist");

/** What electron-builder makes of the staged folder, checked against its own schema. */
export async function checkedConfiguration(staged, trial) {
  const feed = trial ? undefined : process.env.VELMORA_RELEASE_FEED;
  /** @type {import("electron-builder").Configuration} */
  const configuration = {
    appId: "com.velmora.desktop",
    productName: "Velmora",
    electronVersion: JSON.parse(readFileSync(join(root, "node_modules/electron/package.json"), "utf8"))
      .version,
    // Each kind of processor has a feed of its own, as all builds for one system name their list of releases alike.
    directories: { output: join(root, "dist/release", process.arch) },
    files: ["package.json", "dist/**"],
    // Everything is bundled: there are no packages to rebuild or to gather.
    beforeBuild: async () => false,
    extraResources: [{ from: join(staged, "resources"), to: "." }],
    icon: join(staged, "icon.png"),
    asar: true,
    electronFuses: {
      runAsNode: false,
      enableNodeOptionsEnvironmentVariable: false,
      enableNodeCliInspectArguments: false,
      enableCookieEncryption: true,
      enableEmbeddedAsarIntegrityValidation: true,
      onlyLoadAppFromAsar: true,
      grantFileProtocolExtraPrivileges: false,
    },
    publish: feed ? { provider: "generic", url: `${feed.replace(/\/$/, "")}/${process.arch}` } : null,
    forceCodeSigning: !trial,
    mac: {
      // Updates are installed from the archive.
      target: ["dmg", "zip"],
      category: "public.app-category.video",
      ...(trial && { identity: "-", notarize: false }),
      hardenedRuntime: !trial,
      entitlements,
      entitlementsInherit: entitlements,
      extendInfo: {
        // The camera is recorded while no window of the application may show.
        LSAppNapIsDisabled: true,
        NSCameraUsageDescription: "Velmora records your camera beside the chart when you turn it on.",
        NSMicrophoneUsageDescription: "Velmora records your voice with the camera when you turn it on.",
      },
    },
    // The capture helper's addons are refused by some systems unless they are signed like its program.
    win: { target: "nsis", signExts: [".node"], ...windowsCertificate() },
    nsis: { oneClick: true, perMachine: false },
    linux: { target: "AppImage", category: "AudioVideo" },
  };
  await validateConfiguration(configuration, { isEnabled: false });
  return configuration;
}
