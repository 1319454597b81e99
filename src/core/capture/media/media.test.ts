import { expect, test } from "vitest";
import type { HelperIdentity, NativeEngineStatus } from "#contract/capture.ts";
import {
  MAC_BACKEND_DESCRIPTOR,
  unsupportedBackendDescriptor,
  WINDOWS_BACKEND_DESCRIPTOR,
} from "../backend/descriptors.ts";
import { resolveBinary, resolveMediaBinaries } from "./binaries.ts";
import { PermissionService } from "./permissions.ts";

const only = (...files: string[]) => ({
  resolvePackageFile: (file: string) => `/modules/${file}`,
  readPackageExport: (name: string) => `/modules/${name}/exported`,
  isFile: (path: string) => files.includes(path),
  join: (...pieces: string[]) => pieces.join("/"),
});

test("an installed build that lacks a program says which, and where it looked", () => {
  const { ffmpeg, problems } = resolveMediaBinaries({
    platform: "win32",
    arch: "x64",
    packaged: true,
    resourcesPath: "C:/Velmora",
    probe: only("C:/Velmora/bin/ffmpeg.exe"),
  });
  expect(ffmpeg).toMatchObject({ path: "C:/Velmora/bin/ffmpeg.exe", source: "packaged" });
  expect(problems).toHaveLength(1);
  expect(problems[0]).toMatch(
    /^Velmora cannot start: the bundled "ffprobe\.exe" is missing .*\n\nLooked in:\n {2}C:\/Velmora\/bin\/ffprobe\.exe$/,
  );
  const lost = resolveBinary("ffmpeg", { platform: "win32", arch: "x64", packaged: true });
  expect(lost.problem).toMatch(/Reinstall Velmora from a complete build\.$/);
});

test.each([
  ["darwin", "arm64", [], 2, "ffprobe"],
  ["linux", "x64", [], 4, "ffprobe"],
  ["linux", "x64", ["/modules/ffprobe-static/exported"], 4, "/modules/ffprobe-static/exported"],
  [
    "win32",
    "x64",
    ["/modules/@ffprobe-installer/win32-x64/ffprobe.exe"],
    1,
    "/modules/@ffprobe-installer/win32-x64/ffprobe.exe",
  ],
])("a development run on %s %s with %j", (platform, arch, files, packagesTried, path) => {
  const found = resolveBinary("ffprobe", { platform, arch, packaged: false, probe: only(...files) });
  expect(found.path).toBe(path);
  expect(found.tried.filter((place) => !place.endsWith("(PATH)"))).toHaveLength(packagesTried);
  expect(found.warning === undefined).toBe(files.length > 0);
});

const status = (health: NativeEngineStatus["health"], message?: string): NativeEngineStatus => ({
  health,
  message,
  backend: MAC_BACKEND_DESCRIPTOR,
  restartCount: 0,
  recentLog: [],
});
const helper = (screen: boolean | Error, identity?: Partial<HelperIdentity>) => ({
  descriptor: MAC_BACKEND_DESCRIPTOR,
  getStatus: () => status("ready"),
  getIdentity: () => identity as HelperIdentity | undefined,
  request: async () => {
    if (screen instanceof Error) throw screen;
    return { screen, accessibility: false };
  },
});
const withoutHelper = (descriptor: typeof MAC_BACKEND_DESCRIPTOR, message?: string) => ({
  ...helper(true),
  descriptor,
  getStatus: () => status("unavailable", message),
});

test.each([
  [
    "the macOS helper vouches for itself, whatever the shell says",
    helper(true, {
      launchMode: "launch-services",
      bundleId: "com.velmora.capture",
      responsibleBundleId: "com.velmora",
    }),
    {
      screen: "granted",
      accessibility: "not-determined",
      screenAuthority: "helper",
      screenDetail:
        'Screen Recording is evaluated against "Velmora Capture" (com.velmora.capture). Grant it to that entry in System Settings.',
      mediaAuthority: "macos-tcc",
    },
  ],
  [
    "a macOS helper that does not answer leaves the grant open",
    helper(new Error("no answer")),
    {
      screen: "unknown",
      screenAuthority: "desktop-shell",
      screenDetail: expect.stringMatching(
        /^Could not read .* state: no answer .*\("granted"\) is shown because/,
      ),
    },
  ],
  [
    "a stopped macOS helper leaves it open, too",
    withoutHelper(MAC_BACKEND_DESCRIPTOR, "The native capture helper is stopped."),
    { screen: "unknown", screenDetail: expect.stringMatching(/^The native capture helper is stopped\. /) },
  ],
  [
    "Windows has one switch for all desktop applications",
    withoutHelper(WINDOWS_BACKEND_DESCRIPTOR),
    {
      notApplicable: ["screen", "accessibility"],
      screen: "unknown",
      microphone: "denied",
      mediaAuthority: "windows-global",
    },
  ],
  [
    "nothing is known elsewhere",
    withoutHelper(unsupportedBackendDescriptor("linux")),
    {
      screen: "unknown",
      microphone: "unknown",
      screenDetail: expect.stringMatching(/clips you already have\.$/),
    },
  ],
])("permissions: %s", async (_, backend, expected) => {
  const shell = { mediaAccessStatus: (kind: string) => (kind === "microphone" ? "denied" : "granted") };
  expect(await new PermissionService(backend, shell).snapshot()).toMatchObject(expected);
});
