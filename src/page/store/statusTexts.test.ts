import { expect, test } from "vitest";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import type { ClipRecord } from "#model/clip.ts";
import { exportFault, versionsIn } from "#model/exporting/exportFreshness.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
import { devClip } from "../testing/clips.ts";
import { createDesktopStub } from "../testing/desktopStub.ts";
import {
  autoWatcherGuidance,
  awaitsFootage,
  clipStatus,
  permissionActionLabel,
  shortBufferNote,
  signedQuantity,
} from "./statusTexts.ts";
import { remoteClip } from "./testing/testStore.ts";

const merged = { merge: { parts: [] } as never };
test.each([
  ["a clip still in the cloud, whatever renders", remoteClip, "uploading", 0.1, "Available in cloud"],
  ["a merged clip", devClip(0, { ...merged, status: "raw" }), undefined, undefined, "Merged"],
  ["a merged clip being joined", devClip(0, merged), "merging", 0.5, "Merging clips"],
  ["an export", devClip(0, { status: "rendering" }), undefined, 0.426, "Rendering 43%"],
  ["an export past its end", devClip(0, { status: "rendering" }), undefined, 1.2, "Rendering 100%"],
  [
    "an export without progress",
    devClip(0, { status: "rendering" }),
    undefined,
    undefined,
    "Preparing export",
  ],
] as const)("%s", (_, clip, stage, ratio, label) => {
  expect(clipStatus(clip, stage, ratio).label).toBe(label);
});

test("a clip of this computer whose folder is away is not called another device's", () => {
  const away = { ...remoteClip, cloudSource: { ...remoteClip.cloudSource!, isAway: true } };
  expect([remoteClip, away].map((clip) => clipStatus(clip).detail)).toEqual([
    "Recorded on another device. Open this clip to download its recording and edit it.",
    "Its recording is not on this computer now. Open this clip to download its recording and edit it.",
  ]);
});

test("a clip whose last video no longer shows it is not called ready, and any other is, whatever becomes of its layout", () => {
  const [layout] = BUILT_IN_LAYOUTS;
  const exported = { layoutId: layout!.id, madeFrom: versionsIn(devClip(0), layout) };
  const clip = devClip(0, { lastExport: exported as ClipRecord["lastExport"] });
  const redesigned = { ...layout!, background: "#123456", updatedAt: "2026-05-04" };
  const cut = {
    sourceDurationSeconds: 9,
    estimatedDurationSeconds: 1,
    overlays: [],
    updatedAt: "2026-05-04",
  };
  const segments = [{ start: 0, end: 1, speed: 1, kind: "context" as const }];
  const moved = { status: "raw" as const, exportPath: undefined };
  for (const layouts of [[layout!], [redesigned], []]) {
    const labels = [clip, { ...clip, userEdit: { ...cut, segments } }, { ...clip, ...moved }].map(
      (each) => clipStatus(each, undefined, undefined, exportFault(each, layouts)).label,
    );
    expect(labels).toEqual(["Ready", "Changed since its export", "Exported file is gone"]);
  }
});

test.each([
  ["on its way", "clip-0", undefined, true],
  ["that has landed", "clip-0", "/recording.mp4", false],
  ["that nobody will bring", "clip-1", undefined, false],
] as const)("footage %s", (_, awaited, rawPath, awaits) => {
  const { boot } = createDesktopStub();
  boot.capture = { ...boot.capture, phase: "buffering", awaitedClipIds: [awaited] };
  expect(awaitsFootage(devClip(0, { id: "clip-0", rawPath }), boot)).toBe(awaits);
});

const guidance = (change: (boot: DesktopBootstrap) => void) => {
  const { boot } = createDesktopStub();
  change(boot);
  return autoWatcherGuidance(boot);
};

test("the watcher's guidance names the first thing in its way", () => {
  expect(guidance((boot) => Object.assign(boot.permissions, { screen: "denied" }))).toContain("is denied");
  expect(
    guidance(({ permissions, nativeEngine }) => {
      Object.assign(permissions, { screen: "unknown", notApplicable: ["screen"] });
      Object.assign(nativeEngine, { health: "starting" });
    }),
  ).toBe("The native capture engine is starting.");
  const stalled = { phase: "stalled", chartWatcher: { phase: "trade-open" } };
  expect(guidance((boot) => Object.assign(boot.capture, stalled))).toContain("has stalled");
});

test.each([
  ["not-determined", true, "Request access"],
  ["not-determined", false, "Not granted · Settings"],
  ["granted", true, "Granted"],
] as const)(
  "the button for access that is %s, when a press can ask for it: %s",
  (access, deliberate, label) => {
    expect(permissionActionLabel(access, deliberate)).toBe(label);
  },
);

test("a size carries the sign of its side", () => {
  expect(signedQuantity({ side: "short", quantity: 3 })).toBe("−3");
  expect(signedQuantity({ side: "long", quantity: -2.5 })).toBe("+2.5");
  expect(signedQuantity({ side: "long", quantity: 0.0000005 })).toBe("+0.0000005");
  expect(signedQuantity({ side: "long", quantity: Number.NaN })).toBe("—");
});

test.each([
  ["rolling", 14, true],
  ["rolling", 15, false],
  ["on-trade", 0, false],
] as const)(
  "with a lead-in of 15 s, a %s buffer of %i s is too short: %s",
  (recordMode, retainedSeconds, isShort) => {
    const { boot } = createDesktopStub();
    Object.assign(boot.settings, { recordMode, preRollSeconds: 15 });
    Object.assign(boot.capture, { retainedSeconds });
    expect(shortBufferNote(boot) !== undefined).toBe(isShort);
  },
);
