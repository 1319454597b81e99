/*
 * Checks three steps in handling a capture source: listing it through the helper, bringing its
 * window forward, and working out which part of the screen it covers. The helper, the window
 * activation and the command runner are replaced by small fakes, so the cases for macOS, Windows
 * and Linux run on any system. The platform is passed in as a plain string for the same reason.
 */
import { describe, expect, test, vi } from "vitest";
import type { CaptureBackend } from "#core/capture/index.ts";
import { CaptureSourceService } from "./captureSourceService.ts";
import { surfaceForNativeSource } from "./captureSurface.ts";
import { focusCaptureSource } from "./focusCaptureSource.ts";

/**
 * The launch mode is not "launch-services", which is what brings the sentence about Terminal's
 * grant into the macOS message.
 */
const identity = {
  bundleId: "com.velmora.capture",
  bundlePath: "/a/Helper.app",
  launchMode: "direct-spawn",
  responsibleName: "Terminal",
};
const screen = { id: "screen:1", x: 0, y: 0, width: 100, height: 100, isCapturable: true };

/**
 * Builds the service over a fake backend. An `Error` as the answer makes the request reject, and
 * any other object is what the helper replies. A given `status` replaces the default whole, so `{
 * health: "error" }` also takes the identity away.
 */
function service(answer: object | Error, change: { platform?: string; status?: object } = {}) {
  const { platform = "darwin", status = { health: "ready", identity } } = change;
  const screenRecordingGate = platform === "darwin" ? "tcc-responsible-process" : "none";
  const request = vi.fn(async () => {
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const descriptor = { platform, supportsCapture: true, screenRecordingGate };
  const backend = { descriptor, getStatus: () => status, request };
  return { request, sources: new CaptureSourceService(backend as unknown as CaptureBackend) };
}

describe("listing sources", () => {
  test("answers what the helper listed, with its warning when it says anything", async () => {
    // Each field here is just off: "x" is no known discovery and falls back, 1 is not `true` and
    // so grants nothing, and a blank warning is dropped.
    const { sources } = service({ sources: [screen], discovery: "x", screenPermission: 1, warning: "  " });
    const listing = await sources.listSources();
    expect(listing).toMatchObject({
      discovery: "screencapturekit",
      screenPermission: false,
      helperIdentity: identity,
    });
    expect(listing.warning).toBeUndefined();
  });

  // The first case has no identity, so the message says "the capture helper" instead of a bundle
  // and path. In the last, "tab:1" is no source that can be recorded, which leaves the list empty,
  // and the blank warning gives way to the default sentence.
  test.each([
    [
      "a helper that is not ready",
      {},
      { status: { health: "error" } },
      "through the capture helper: The native capture helper is not ready. Grant Screen Recording",
    ],
    [
      "a refusal on macOS",
      new Error("No grant."),
      {},
      `com.velmora.capture at /a/Helper.app: No grant. macOS is applying "Terminal"'s Screen Recording grant to it, not its own. Grant`,
    ],
    [
      "nothing that can be recorded on Windows",
      { sources: [{ id: "tab:1" }], warning: " " },
      { platform: "win32" },
      "returned no capturable windows or displays. Windows has no screen-recording permission",
    ],
  ])("explains %s", async (_, answer, change, sentence) => {
    // The catch turns the rejection into a value. If the listing succeeded by mistake, its result
    // would lack the code and the message, and the check below would fail.
    const failure = await service(answer, change)
      .sources.listSources()
      .catch((error) => error);
    expect(failure).toMatchObject({
      code: "CAPTURE_SOURCES_UNAVAILABLE",
      message: expect.stringContaining(sentence),
    });
  });

  test("a preview is asked for by kind and number", async () => {
    const { request, sources } = service({ jpegBase64: "abc" });
    expect(await sources.thumbnail("window:7", 320)).toBe("data:image/jpeg;base64,abc");
    expect(request).toHaveBeenCalledWith(
      "sourceThumbnail",
      { sourceType: "window", sourceId: "7", maxWidth: 320 },
      15_000,
    );
    // A trailing part makes the ID invalid as a whole; it is not cut down to "window:7".
    await expect(sources.thumbnail("window:7:1")).rejects.toThrow('"window:7:1" is not a capture source ID.');
    await expect(service({}).sources.thumbnail("screen:1")).rejects.toThrow("no preview for screen:1.");
  });
});

describe("bringing a source forward", () => {
  // The two numbers differ on purpose: the Windows case reports `raised` only for "window:7", so
  // passing on the source's own ID, "window:5", would fail.
  const window = { id: "window:5", kind: "window", nativeWindowId: 7 } as const;
  test.each([
    ["a screen", { ...window, kind: "screen" }, { platform: "darwin" }, { attempted: false }],
    [
      "a window on Windows",
      window,
      { platform: "win32", activateWindow: async (id: string) => ({ raised: id === "window:7" }) },
      { raised: true, detail: "Windows did not confirm source activation." },
    ],
    [
      "a window that Windows refuses",
      window,
      { platform: "win32", activateWindow: () => Promise.reject(new Error("Gone.")) },
      { attempted: true, raised: false, detail: "Could not activate the selected Windows window: Gone." },
    ],
    ["a nameless window on macOS", window, { platform: "darwin" }, { attempted: false }],
    [
      "an application on macOS",
      { ...window, appName: "Chart" },
      { platform: "darwin", run: async () => {} },
      { raised: true, detail: "Activated Chart through LaunchServices." },
    ],
    [
      "an application that macOS cannot open",
      { ...window, bundleId: "c.h" },
      { platform: "darwin", run: () => Promise.reject(new Error("no")) },
      { raised: false, detail: "open -b c.h failed: no" },
    ],
    [
      "a window on Linux",
      window,
      { platform: "linux" },
      { attempted: false, detail: expect.stringContaining("on linux.") },
    ],
  ] as const)("%s", async (_, source, options, outcome) => {
    // Only the listed fields are compared, so a case can leave out the ones it does not care
    // about.
    expect(await focusCaptureSource(source, options)).toMatchObject(outcome);
  });
});

describe("the part of the screen a source covers", () => {
  // The displays lie side by side and touch at x = 1920, the second with twice the scale.
  const displays = [
    { id: 1, bounds: { x: 0, y: 0, width: 1920, height: 1080 }, scaleFactor: 1 },
    { id: 2, bounds: { x: 1920, y: 0, width: 1280, height: 720 }, scaleFactor: 2 },
  ];
  // A width and height of zero count as having no bounds.
  const nowhere = { x: 0, y: 0, width: 0, height: 0 };
  // The middle is at x = 2000 + 200 = 2200 and y = 100 + 150 = 250, which lies on display 2.
  const right = { x: 2000, y: 100, width: 400, height: 300 };
  // Stands in for the conversion from pixels to points. It turns `right` into 200 × 150 at (1000,
  // 50), whose middle (1100, 125) lies on display 1. The Windows case therefore expects display 1
  // although the source says 2.
  const halve = ({ x, y, width, height }: typeof right) => ({
    x: x / 2,
    y: y / 2,
    width: width / 2,
    height: height / 2,
  });
  test.each([
    [
      "a screen is its display",
      "darwin",
      { kind: "screen", displayId: 2, bounds: right },
      { bounds: displays[1]!.bounds, scaleFactor: 2 },
    ],
    [
      "a window is itself, on the display that holds its middle",
      "darwin",
      { kind: "window", bounds: right },
      { bounds: right, displayId: 2 },
    ],
    [
      "a window without bounds is its display",
      "darwin",
      { kind: "window", displayId: 1, bounds: nowhere },
      { displayId: 1 },
    ],
    [
      "a window without bounds or display is nowhere",
      "darwin",
      { kind: "window", bounds: nowhere },
      undefined,
    ],
    [
      "Windows counts in pixels and numbers displays its own way",
      "win32",
      { kind: "screen", displayId: 2, bounds: right },
      { bounds: halve(right), displayId: 1 },
    ],
    [
      "Windows without bounds is nowhere",
      "win32",
      { kind: "window", displayId: 1, bounds: nowhere },
      undefined,
    ],
  ] as const)("%s", (_, platform, source, expected) => {
    const surface = surfaceForNativeSource(source, displays, platform, halve);
    // `undefined` is an expected outcome here and needs its own check, as `toMatchObject` takes an
    // object.
    if (expected) expect(surface).toMatchObject(expected);
    else expect(surface).toBeUndefined();
  });
});
