import { expect, test } from "vitest";
import type { RequestKey } from "./desktopApi.ts";
import { describeFaults, requestArguments } from "./requests.ts";

/** "passes", or the reason for which the request is refused. */
function ask(key: RequestKey, args: unknown[], platform = "linux"): string {
  const checked = requestArguments(platform)[key].safeParse(args);
  return checked.success ? "passes" : describeFaults(checked.error);
}

const source = { id: "screen:0", kind: "screen", name: "Screen 1", nativeWindowId: 0 };
const edit = {
  sourceDurationSeconds: 10,
  estimatedDurationSeconds: 10,
  segments: [{ start: 0, end: 10, speed: 1, kind: "entry" }],
  overlays: [],
  updatedAt: "2026-09-04T10:15:30.123Z",
};
const region = (source: object, frame: object) => ({
  kind: "region",
  id: "r",
  trackId: "t",
  startSeconds: 0,
  endSeconds: 1,
  source: { x: 0, y: 0, width: 1, height: 1, ...source },
  frame: { x: 0, y: 0, width: 1, height: 1, ...frame },
  style: { cornerRadius: 0, shadow: false, borderColor: "", borderWidth: 0 },
});

test.each<[string, RequestKey, unknown[], string | RegExp, string?]>([
  ["a request without arguments", "bootstrap", [], "passes"],
  ["a setting below its bound", "updateSettings", [{ bufferSeconds: 29 }], /^bufferSeconds: /],
  ["a setting that is no whole number", "updateSettings", [{ bufferSeconds: 30.5 }], /^bufferSeconds: /],
  ["a setting the page may not change", "updateSettings", [{ autoModeEnabled: true }], /autoModeEnabled/],
  ["a forgotten camera", "updateSettings", [{ cameraDevice: null }], "passes"],
  ["an extra field beside a source", "startCapture", [{ source, autoMode: true }], "passes", "win32"],
  [
    "an extra field in the session's settings",
    "startCapture",
    [{ source, settings: { recordMode: "rolling" } }],
    /recordMode/,
    "win32",
  ],
  ["the first Windows screen", "startCapture", [{ source }], "passes", "win32"],
  [
    "a Windows window without a handle",
    "startCapture",
    [{ source: { ...source, id: "window:0", kind: "window" } }],
    "source.nativeWindowId: A window handle must be positive.",
    "win32",
  ],
  ["a screen without a number on macOS", "startCapture", [{ source }], /nativeWindowId/, "darwin"],
  [
    "an invented source",
    "startCapture",
    [{ source: { ...source, id: "file:1", nativeWindowId: 1 } }],
    "source.id: Source ID must come from the native catalog.",
  ],
  [
    "a proxy of nothing",
    "ensureSegmentProxy",
    ["clip", { start: 2, end: 2, speed: 32 }],
    "A preview proxy needs a segment that ends after it starts.",
  ],
  [
    "a proxy that the player does not need",
    "ensureSegmentProxy",
    ["clip", { start: 0, end: 4, speed: 1 }],
    "Only a segment faster than 1x needs a rendered preview; the player shows anything slower by itself.",
    "win32",
  ],
  ["a proxy on Windows", "ensureSegmentProxy", ["clip", { start: 0, end: 4, speed: 1.5 }], "passes", "win32"],
  [
    "an Auto Edit speed between the steps",
    "autoEdit",
    ["clip", { targetSeconds: 600, slowNearLevels: true, keepEventsRealTime: true, maxSpeed: 20 }],
    /^maxSpeed: /,
  ],
  ["an edit without segments", "saveClipEdit", ["clip", { ...edit, segments: [] }], /^segments: /],
  [
    "a region of no width",
    "saveClipEdit",
    ["clip", { ...edit, elements: [region({ width: 0 }, {})] }],
    /width/,
  ],
  ["a region across the frame", "saveClipEdit", ["clip", { ...edit, elements: [region({}, {})] }], "passes"],
  [
    "a ticker with a blank inside",
    "setClipSymbol",
    ["clip", "MN Q"],
    "A ticker is 1-32 characters: letters, digits or . : / - _ = ! ^ & $ #.",
  ],
  ["an export with the stored settings", "renderClip", ["clip", "clean"], "passes"],
  ["an export into an unknown template", "renderClip", ["clip", "wide"], /./],
  ["a merge of one clip", "mergeClips", [["0b8f2a34-5a0e-4c8e-9d2b-1c2d3e4f5a6b"]], /./],
  ["an unknown settings page", "openPermissionSettings", ["display"], "passes"],
])("%s", (_, key, args, expected, platform) => {
  if (typeof expected === "string") expect(ask(key, args, platform)).toBe(expected);
  else expect(ask(key, args, platform)).toMatch(expected);
});

test("an unknown field of an edit is dropped, a ticker is trimmed and upper-cased", () => {
  const requests = requestArguments("linux");
  expect(requests.saveClipEdit.parse(["clip", { ...edit, draft: true }])[1]).toEqual(edit);
  expect(requests.setClipSymbol.parse(["clip", " mnq "])).toEqual(["clip", "MNQ"]);
});
