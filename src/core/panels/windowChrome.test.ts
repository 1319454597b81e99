/*
 * Checks how a version string becomes a Windows build number, and what window look and recording
 * protection follow from it.
 */
import { expect, test } from "vitest";
import { contentProtectionSupport, currentPlatformFacts, mainWindowChrome } from "./windowChrome.ts";

// Build 22000 lies between the two limits: enough for protection (19041), too old for the backdrop
// (22621). A build of 0 and a bare number of seven digits both count as unreadable.
test.each([
  ["10.0.22621", 22621, true, "supported"],
  [" 10.0.22000.318 ", 22000, false, "supported"],
  ["10.0.18363", 18363, false, "unsupported"],
  ["19045", 19045, false, "supported"],
  ["10.0", undefined, false, "unknown"],
  ["10.0.0", undefined, false, "unknown"],
  ["1234567", undefined, false, "unknown"],
])("Windows %j", (version, windowsBuild, systemBackdrop, status) => {
  const facts = currentPlatformFacts("win32", version);
  expect(facts).toEqual({ platform: "win32", windowsBuild });
  expect(mainWindowChrome(facts).systemBackdrop).toBe(systemBackdrop);
  expect(contentProtectionSupport(facts).status).toBe(status);
});

test("other systems have no build, and Linux keeps its own title bar and shows the panels", () => {
  // The version would parse on Windows; here it has to be ignored.
  const facts = currentPlatformFacts("linux", "10.0.22621");
  expect(facts).toEqual({ platform: "linux" });
  expect(mainWindowChrome(facts)).toMatchObject({ systemBackdrop: false, controlStrip: { width: 0 } });
  expect(contentProtectionSupport(facts)).toMatchObject({
    status: "unsupported",
    reason: expect.stringContaining("linux"),
  });
});
