/*
 * Covers the order of the source list, the access verdict, the text for an empty tab and the size
 * label. The builders below cast partial objects, so a row names no more than the facts that
 * decide its case.
 */
import { expect, test } from "vitest";
import type { CaptureSource, PermissionSnapshot } from "#contract/capture.ts";
import { noSourcesText, screenAccess, sizeLabel, sortSources } from "./sourceChoice.ts";

/**
 * A plain source is a window that can be captured and has no app name, so it sorts by its own name
 * unless a test says otherwise.
 */
const source = (name: string, facts: Partial<CaptureSource> = {}) =>
  ({ id: name, kind: "window", name, isCapturable: true, ...facts }) as CaptureSource;
const permissions = (screen: PermissionSnapshot["screen"], facts: Partial<PermissionSnapshot> = {}) =>
  ({ screen, ...facts }) as PermissionSnapshot;

test("charts come first, then what can be recorded, then by name", () => {
  // The list starts in the wrong order on purpose. "b" belongs to Slack and sorts under that name,
  // after "Notes"; by its own name it would come before. "Zoom" is last because it cannot be
  // captured.
  const sources = [
    source("Zoom", { isCapturable: false }),
    source("b", { appName: "Slack" }),
    source("Notes"),
    source("ES1! ▲ +0.4%"),
  ];
  expect(sortSources(sources).map(({ name }) => name)).toEqual(["ES1! ▲ +0.4%", "Notes", "b", "Zoom"]);
});

// A restart matters only once access is there: the denied row asks for one as well and is still
// "blocked". An unknown state counts as ready where the permission does not apply.
test.each([
  [permissions("granted"), false, "ready"],
  [permissions("granted"), true, "restart-pending"],
  [permissions("denied"), true, "blocked"],
  [permissions("unknown", { notApplicable: ["screen"] }), false, "ready"],
  [permissions("not-determined"), false, "requestable"],
] as const)("access for %j, restart asked for: %s", (snapshot, requiresRestart, access) => {
  expect(screenAccess(snapshot, requiresRestart, false)).toBe(access);
});

// The same snapshot gives "requestable" in the table above; the last argument alone makes the
// difference.
test("an answered request is not offered again", () => {
  expect(screenAccess(permissions("not-determined"), false, true)).toBe("refused");
});

// With three sources listed, the empty tab points to the other kind. With none listed, the error
// is the best explanation and replaces the general advice.
test("an empty tab sends to the other one, an empty list tells why", () => {
  const ready = { permissions: permissions("granted"), access: "ready" } as const;
  expect(noSourcesText({ ...ready, kind: "screen", listed: 3 })).toEqual({
    title: "No displays were returned",
    message: "Switch to Windows to see the available sources.",
  });
  expect(noSourcesText({ ...ready, kind: "window", listed: 0, error: "The helper is gone." }).message).toBe(
    "The helper is gone.",
  );
});

test("sizes are whole pixels, or not reported", () => {
  expect(sizeLabel({ bounds: { x: 0, y: 0, width: 1727.6, height: 1080 } })).toBe("1728×1080");
  expect(sizeLabel({})).toBeUndefined();
});
