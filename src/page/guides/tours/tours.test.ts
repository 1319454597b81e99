import { describe, expect, test } from "vitest";
import { TUTORIAL_IDS } from "#model/guides.ts";
import { needsScrolling, positionTutorial, spotlight } from "./placement.ts";
import { presentStep, progressToTakeOver, readTutorialProgress } from "./progress.ts";
import { TUTORIALS } from "./tutorials.ts";

const storageWith = (text: string) =>
  ({ getItem: (key: string) => (key === "velmora.tutorials.v1.a%20b" ? text : null) }) as unknown as Storage;

describe("older progress", () => {
  test.each([
    ["a list", "[]"],
    ["broken text", "{"],
    ["null", "null"],
  ])("%s counts as none", (_, text) => {
    expect(readTutorialProgress(storageWith(text), "a b")).toEqual({});
  });

  test("keeps what is valid, entry by entry, and only its two fields", () => {
    const text = JSON.stringify({
      home: { status: "completed", step: "overview-journal", seenAt: 4 },
      library: { status: "done", step: "library-clips" },
      capture: { status: "active", step: " capture-source" },
      unknown: { status: "active", step: "x" },
      profile: null,
    });
    expect(readTutorialProgress(storageWith(text), "a b")).toEqual({
      home: { status: "completed", step: "overview-journal" },
    });
  });

  test("a missing storage or one that refuses gives none", () => {
    expect(readTutorialProgress(undefined, "a")).toEqual({});
    const refusing = {
      getItem() {
        throw new Error("denied");
      },
    } as unknown as Storage;
    expect(readTutorialProgress(refusing, "a")).toEqual({});
  });

  test("is taken over only where the settings hold nothing", () => {
    const done = { status: "completed", step: "overview-journal" } as const;
    const skipped = { status: "skipped", step: "library-controls" } as const;
    expect(progressToTakeOver({ home: done, library: done }, { library: skipped })).toEqual({ home: done });
  });
});

describe("the step shown", () => {
  const present = [{ index: 1 }, { index: 3 }];
  test.each([
    ["no progress shows the first present", undefined, 1],
    ["an absent step shows the next present", "editor-information", 3],
    ["past the last present shows the last present", "editor-export", 3],
    ["an unknown step starts over", "gone", 1],
  ])("%s", (_, saved, index) => {
    expect(presentStep(TUTORIALS.editor, saved, present)?.index).toBe(index);
  });
  test("nothing present shows nothing", () => {
    expect(presentStep(TUTORIALS.editor, undefined, [])).toBeUndefined();
  });
});

describe("the panel", () => {
  const panel = { width: 350, height: 240 };
  const window = { width: 1180, height: 780 };
  test.each([
    ["above a low target", { left: 400, top: 600, width: 100, height: 40 }, "top", { left: 275, top: 346 }],
    [
      "below a target near the top",
      { left: 900, top: 10, width: 120, height: 32 },
      "bottom",
      { left: 785, top: 56 },
    ],
    [
      "clamped on the preferred side of a tall target",
      { left: 0, top: 60, width: 1180, height: 700 },
      "top",
      { left: 415, top: 12 },
    ],
  ])("stands %s", (_, target, placement, place) => {
    expect(positionTutorial(target, panel, window)).toEqual({ placement, ...place });
  });

  test("keeps the left margin in a window narrower than itself", () => {
    const target = { left: 10, top: 400, width: 20, height: 20 };
    expect(positionTutorial(target, panel, { width: 300, height: 780 }).left).toBe(12);
  });

  test("has a spotlight cut inside the window, without width for a target outside it", () => {
    expect(spotlight({ left: 1170, top: 100, width: 50, height: 20 }, window)).toEqual({
      left: 1165,
      top: 95,
      width: 10,
      height: 30,
    });
    expect(spotlight({ left: 1300, top: 100, width: 50, height: 20 }, window).width).toBe(0);
  });

  test("has a long section scrolled into view when only its first strip shows", () => {
    const large = { width: 1680, height: 1050 };
    const section = { left: 268, width: 1380, height: 1800 };
    expect(needsScrolling({ ...section, top: 905 }, large)).toBe(true);
    expect(needsScrolling({ ...section, top: 400 }, large)).toBe(false);
  });
});

test("step ids are unique, since progress names them", () => {
  const ids = TUTORIAL_IDS.flatMap((id) => TUTORIALS[id].steps.map((step) => step.id));
  expect(new Set(ids).size).toBe(ids.length);
  expect(ids).toHaveLength(31);
});
