/*
 * Checks the progress of a tour against real files, in a new temporary folder for each test.
 * Calling open() again builds a second instance on the same path, so what that one shows has come
 * from the file. The region's tour serves as the example, with step indexes 0 to 2.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { REGION_TUTORIAL } from "./tours.ts";
import { NativeTutorialProgress } from "./tutorialProgress.ts";

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "velmora-tour-"));
  path = join(folder, "tours.json");
  // Vitest runs a function returned from beforeEach as the cleanup after the test.
  return () => rmSync(folder, { recursive: true });
});
const open = () => new NativeTutorialProgress(path, REGION_TUTORIAL);

test("each account walks through the tour on its own, and finds its step again", () => {
  const tour = open();
  // "previous" on step 0 stays there and still counts, so the two "next" end on step 2.
  for (const action of ["previous", "next", "next"]) expect(tour.action("ada", action)).toBe(true);
  expect(tour.action("bea", "skip")).toBe(true);
  expect(open().model("ada")).toMatchObject({ target: "confirm", step: 2, total: 3 });
  expect(open().model("bea")).toBeUndefined();
  expect(open().model("cleo")).toMatchObject({ step: 0 });
  // The mask leaves the permission bits and drops the file type.
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(readdirSync(folder)).toEqual(["tours.json"]);
});

test("a finished tour refuses everything but a replay", () => {
  const tour = open();
  // Three presses: 0 to 1, 1 to 2, and the third completes the tour without moving the step.
  for (const _ of REGION_TUTORIAL) tour.action("ada", "next");
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ ada: { step: 2, status: "completed" } });
  expect(["next", "previous", "skip", "jump"].map((action) => tour.action("ada", action))).not.toContain(
    true,
  );
  expect(tour.action("", "replay")).toBe(false);
  expect(tour.action("ada", "replay")).toBe(true);
  expect(tour.model("ada")).toMatchObject({ step: 0 });
});

test("a step that cannot be saved is not taken, and says so until one can", () => {
  // A folder in the file's place makes both the reading and the final rename fail.
  mkdirSync(path);
  const tour = open();
  expect(tour.action("ada", "next")).toBe(true);
  expect(tour.model("ada")).toMatchObject({
    step: 0,
    persistenceError: "Couldn’t save this guide. Please try again.",
  });
  expect(readdirSync(folder)).toEqual(["tours.json"]);
  rmSync(path, { recursive: true });
  tour.action("ada", "next");
  // toEqual also proves that the error is gone. The step is 1, not 2, because the failed press did
  // not count.
  expect(tour.model("ada")).toEqual({ ...REGION_TUTORIAL[1], step: 1, total: 3 });
});

test("a tour whose stored progress makes no sense counts as never begun", () => {
  // Entries are judged one by one: step 7 is out of range, yet bea keeps her place.
  writeFileSync(
    path,
    JSON.stringify({ ada: { step: 7, status: "active" }, bea: { step: 1, status: "active" }, cleo: 5 }),
  );
  expect(open().model("ada")).toMatchObject({ step: 0 });
  expect(open().model("bea")).toMatchObject({ step: 1 });
  writeFileSync(path, "[1");
  expect(open().model("bea")).toMatchObject({ step: 0 });
});
