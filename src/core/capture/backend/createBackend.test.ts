/*
 * Checks which backend is chosen for a system, a packaging state and a set of environment
 * variables, and what a user is told when none can record. The backends are built from a minimal
 * shell description, and those that are started have no helper to launch.
 */
import { expect, test } from "vitest";
import { createCaptureBackend } from "./createBackend.ts";
import { unsupportedBackendDescriptor } from "./descriptors.ts";

/**
 * The environment defaults to an empty object, because `createCaptureBackend` would otherwise read
 * the variables of the process that runs the tests.
 */
const backendFor = (platform: NodeJS.Platform, packaged: boolean, environment: NodeJS.ProcessEnv = {}) =>
  createCaptureBackend(
    {
      info: { platform, packaged, systemVersion: "", version: "1", pageFolder: "", pageAddress: "" },
      folder: () => "/nowhere",
    },
    environment,
  );

test("without a helper for the system every answer says so, and none pretends to work", async () => {
  const backend = backendFor("linux", false);
  const sentence = /^Velmora cannot record on Linux yet: /;
  expect(await backend.start()).toMatchObject({ health: "unavailable", restartCount: 0, recentLog: [] });
  expect((await backend.restart()).unavailable).toMatchObject({
    platform: "linux",
    backendId: "unsupported",
  });
  expect(backend.getStatus().message).toMatch(sentence);
  await expect(backend.request("listSources")).rejects.toMatchObject({
    code: "CAPTURE_BACKEND_UNAVAILABLE",
    message: expect.stringMatching(sentence),
  });
  // The permission question is answered rather than rejected, unlike a request.
  expect(await backend.requestScreenPermission()).toEqual({ screen: false, requiresRestart: false });
});

// Windows has no screen recording gate even where its backend is missing. A system without a label
// of its own, such as haiku, is shown by its raw platform name.
test.each([
  ["win32", "none", "No capture backend for Windows"],
  ["haiku", "unknown", "No capture backend for haiku"],
])("the unsupported backend of %s", (platform, screenRecordingGate, label) => {
  expect(unsupportedBackendDescriptor(platform)).toMatchObject({ screenRecordingGate, label });
});

/**
 * The simulated system counts only in an unpackaged run and only for "win32" or "darwin". With
 * "beos" the real platform, linux, decides, and a packaged run ignores both variables.
 */
const simulated = { VELMORA_SIMULATED_CAPTURE: "darwin", VELMORA_CAPTURE_HELPER: "/tmp/helper.js" };
test.each([
  ["linux", false, simulated, "macos-screencapturekit"],
  ["linux", false, { ...simulated, VELMORA_SIMULATED_CAPTURE: "beos" }, "unsupported"],
  ["linux", true, simulated, "unsupported"],
  ["win32", true, simulated, "windows-graphics-capture"],
  ["darwin", true, {}, "macos-screencapturekit"],
] as const)("on %s, installed: %s, with %j", (platform, packaged, environment, id) => {
  expect(backendFor(platform, packaged, environment).descriptor.id).toBe(id);
});

test("an installed build without its helper asks for a new installation", async () => {
  // The shell description has no `resourcesPath`, so the helper is looked for under a relative
  // "native" folder, where the test expects none.
  expect(await backendFor("win32", true).start()).toMatchObject({
    health: "unavailable",
    message: "The Windows capture helper is missing from this installation. Reinstall Velmora.",
  });
});
