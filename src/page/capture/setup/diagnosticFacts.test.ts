/*
 * Runs diagnosticFacts on variations of one stubbed bootstrap and checks the tones, texts and
 * warnings it yields. Each test overrides a few fields of that bootstrap. Two helpers then reduce
 * the resulting blocks to a lookup by label or a list of warnings.
 */
import { expect, test } from "vitest";
import type { CaptureStatus } from "#contract/capture.ts";
import { createDesktopStub } from "../../testing/desktopStub.ts";
import { diagnosticFacts } from "./diagnosticFacts.ts";

const { boot, sources } = createDesktopStub();
const blocksOf = (changes: Partial<typeof boot>) =>
  diagnosticFacts({ boot: { ...boot, ...changes }, live: sources[0], listing: undefined, now: 0 });
/**
 * Keeps a warning only when it has a body, which is also the panel's condition for drawing it.
 */
const warningsOf = (changes: Partial<typeof boot>) =>
  blocksOf(changes).flatMap(({ title, warning }) => (warning?.body ? [[title, warning.title]] : []));
/**
 * Flattens blocks and their parts into one lookup, so a label used twice keeps its last entry:
 * "Bundle id" of a selected source replaces the helper's.
 */
const factsOf = (changes: Partial<typeof boot>) =>
  Object.fromEntries(
    blocksOf(changes)
      .flatMap(({ facts = [], parts = [] }) => [...facts, ...parts.flatMap((part) => part.facts ?? [])])
      .map(({ label, value, tone }) => [label, [value, tone]]),
  );
const capture = (changes: Partial<CaptureStatus>) => ({ capture: { ...boot.capture, ...changes } });

test("a rate far below the requested one is marked", () => {
  const rate = "FPS (measured / requested)";
  // The limit is 60 × 0.6 = 36, so 30 falls below it and 40 does not.
  expect(factsOf(capture({ measuredFps: 30, fps: 60 }))[rate]).toEqual(["30.00 / 60", "warn"]);
  expect(factsOf(capture({ measuredFps: 40, fps: 60 }))[rate]).toEqual(["40.00 / 60", undefined]);
});

test("a buffer that is less than half full is marked only while it should fill", () => {
  const rolling = { settings: { ...boot.settings, recordMode: "rolling" as const } };
  // Half of the stub's 180 seconds is 90, so 50 counts as less than half full.
  const running = capture({ phase: "buffering", retainedSeconds: 50 });
  expect(factsOf({ ...running, ...rolling }).Retained).toEqual(["50.0s of 180s configured", "warn"]);
  expect(factsOf(running).Retained?.[1]).toBeUndefined();
  expect(factsOf({ ...capture({ phase: "error" }), ...rolling }).Retained?.[1]).toBeUndefined();
});

// The first quantity would print as 5e-7 with plain string conversion. In the last row the
// replaced watcher has no observation to fall back on.
test.each([
  [-0.0000005, "short", "0.0000005"],
  [0, "flat", "0"],
  [undefined, undefined, undefined],
])("a position of %s", (currentPosition, direction, quantity) => {
  const facts = factsOf(capture({ chartWatcher: { phase: "watching", currentPosition } }));
  expect([facts.Direction?.[0], facts.Quantity?.[0]]).toEqual([direction, quantity]);
});

test("on Windows the screen needs no grant, and nothing warns of one", () => {
  const permissions = {
    ...boot.permissions,
    platform: "win32",
    screen: "unknown",
    notApplicable: ["screen"],
  } as const;
  // The spread turns the readonly tuple made by "as const" into a mutable array.
  const windows = { permissions: { ...permissions, notApplicable: [...permissions.notApplicable] } };
  expect(factsOf(windows)["Screen Recording"]).toEqual(["Not applicable", undefined]);
  expect(warningsOf(windows)).toEqual([]);
});

test("a permission that is not the capture helper's own brings a warning beside it", () => {
  expect(warningsOf({ permissions: { ...boot.permissions, screenAuthority: "desktop-shell" } })).toEqual([
    ["Permissions & the identity they describe", "Screen Recording authority"],
  ]);
});
