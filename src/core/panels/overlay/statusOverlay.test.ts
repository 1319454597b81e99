/*
 * Drives a `StatusOverlay` on a stubbed desktop. State goes in through `update` and `applyEvent`,
 * the page's messages through `say`, and the checks read the window, its last update and the saved
 * position file. Each test starts with a new desk and overlay. Timers are faked, so polling and
 * time limits run without waiting, and because drawing completes asynchronously, tests that depend
 * on it await `pass()` first.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import type { Display } from "#desktop/shell.ts";
import type { ClipRecord } from "#model/clip.ts";
import { DeskStub } from "../testing/deskStub.ts";
import { StatusOverlay } from "./statusOverlay.ts";
import type { OverlayState } from "./viewModel.ts";

const WATCHING: OverlayState = { phase: "buffering", chartWatcher: { phase: "watching" } };
/**
 * In window coordinates, with the 12 clear points for the shadow before it. A pill 400 wide thus
 * takes 12 + 400 + 12 = 424 points, the number that many expectations below subtract from the
 * screen's width.
 */
const PILL = { x: 12, y: 12, width: 400, height: 40 };

let desk: DeskStub;
let overlay: StatusOverlay;
let account: string | undefined;
/**
 * Passing an earlier desk's folder lets the new overlay find the position saved there. The screens
 * must be set before the overlay is built, since the pill's window reads them in its constructor.
 */
const open = (home?: string, ...screens: Display[]) => {
  desk = new DeskStub(home);
  if (screens.length > 0) desk.screens = screens;
  overlay = new StatusOverlay(desk.shell, { tutorialAccountId: () => account, captureEnabled: false });
};
/**
 * Lets pending promises settle, too, so a call without a time is enough for a drawing to complete.
 */
const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
const intend = (intent: object) => desk.window.say("velmora-overlay:intent:", intent);
const drag = (phase: string, position?: object) =>
  desk.window.say("velmora-overlay:drag:", { phase, ...position });
/** Takes the pill by a point and leaves its window there. */
const leaveAt = (x: number, y: number) => {
  // The move is measured from where the window stands now: from 1022 to 300 the page tells 300 -
  // 1022 + 20 = -702. This works only while the desk has no cursor, because a known cursor
  // overrules the page's moves.
  const from = desk.window.bounds();
  drag("start", { x: 20, y: 20 });
  drag("move", { x: x - from.x + 20, y: y - from.y + 20 });
  drag("end");
};
/** The page draws the pill this wide. */
const draws = (width: number) => desk.window.say("velmora-overlay:rect:", [{ ...PILL, width }]);
const lastUpdate = () => desk.window.updates.at(-1);
const savedPosition = () =>
  JSON.parse(readFileSync(join(desk.userData, "velmora-overlay-position.json"), "utf8"));

beforeEach(() => {
  // Must precede `open`, or the overlay's timers would be real ones.
  vi.useFakeTimers();
  account = undefined;
  open();
});
afterEach(() => {
  // Stops the polling before the real timers return.
  overlay.destroy();
  vi.useRealTimers();
});

test("it shows itself once it has something drawn, and hides when the session ends", async () => {
  overlay.update({ phase: "idle" });
  await pass();
  expect(desk.window.visible).toBe(false);
  overlay.update(WATCHING);
  // The update alone does not show the window; the completed drawing does.
  expect(desk.window.visible).toBe(false);
  await pass();
  expect(desk.window.visible).toBe(true);
  // The default corner: 1920 - 880 - 18 = 1022 from the left and 18 from the top.
  expect(desk.window.bounds()).toEqual({ x: 1022, y: 18, width: 880, height: 64 });
  overlay.update({ phase: "idle" });
  expect(desk.window.visible).toBe(false);
});

test("a drawing that completes after the hiding does not bring it back", async () => {
  overlay.update(WATCHING);
  // Sent while the first drawing is still under way, so its completion finds the session over.
  overlay.update({ phase: "idle" });
  await pass();
  expect(desk.window.visible).toBe(false);
});

test("someone who switched the pill off is not shown one", async () => {
  overlay.update({ ...WATCHING, overlayEnabled: false });
  await pass();
  expect(desk.window.visible).toBe(false);
});

describe("news about a clip", () => {
  const tell = (status: string, fragments = 1) => {
    // `Array(fragments)` has a length but no contents, so 0 stands for a clip without footage. The
    // cast allows a record with just the fields used here.
    const payload = { id: "c", symbol: "NQ", status, segments: Array(fragments) } as ClipRecord;
    overlay.applyEvent({ type: "clip-updated", payload });
  };
  // No session is running, so the notice alone keeps the window open. The times lie 1 ms to either
  // side of 6 and 12 seconds.
  test.each([
    ["raw", 5999, 6001],
    ["failed", 11_999, 12_001],
  ])("%s stays for its time", async (status, still, over) => {
    tell(status);
    await pass(still);
    expect(desk.window.visible).toBe(true);
    await pass(over - still);
    expect(desk.window.visible).toBe(false);
  });

  test("waits until the trade's footage is there", async () => {
    overlay.update({ ...WATCHING, phase: "post-roll" });
    // A "raw" clip without segments still counts as being processed; the same news with one
    // segment makes it saved.
    tell("raw", 0);
    await pass();
    expect(lastUpdate()).toMatchObject({ title: "Processing clip" });
    tell("raw");
    await pass();
    expect(lastUpdate()).toMatchObject({ title: "Clip saved" });
  });

  test("a rendering clip stays until a trade begins", async () => {
    tell("rendering");
    // Far longer than a saved or failed clip's notice lasts.
    await pass(60_000);
    expect(lastUpdate()).toMatchObject({ title: "Processing clip" });
    overlay.update({ ...WATCHING, phase: "in-trade" });
    await pass();
    expect(lastUpdate()).toMatchObject({ title: "Watching" });
  });
});

describe("the pointer", () => {
  beforeEach(async () => {
    overlay.update(WATCHING);
    await pass();
  });

  test("falls through wherever the page draws nothing", async () => {
    // Window point (100, 30), which lies within the pill once that is drawn. Later x = 500 lies
    // beyond its right end at 412.
    desk.cursor = { x: 1022 + 100, y: 18 + 30 };
    await pass(20);
    expect(desk.window.takesMouse).toBe(false);
    desk.window.say("velmora-overlay:rect:", [PILL]);
    await pass(20);
    expect(desk.window.takesMouse).toBe(true);
    desk.cursor = { x: 1022 + 500, y: 18 + 30 };
    await pass(20);
    expect(desk.window.takesMouse).toBe(false);
  });

  test("takes a press at once, also when the pointer has just jumped there from afar", async () => {
    desk.window.say("velmora-overlay:rect:", [PILL]);
    desk.cursor = { x: 0, y: 1000 };
    // Time spent far from the pill must not slow the polling: the jump still has to be noticed
    // within 20 ms.
    await pass(200);
    desk.cursor = { x: 1022 + 100, y: 18 + 30 };
    await pass(20);
    expect(desk.window.takesMouse).toBe(true);
  });

  test("drags the pill by the grabbed point, and the place is remembered", async () => {
    desk.window.say("velmora-overlay:rect:", [PILL]);
    // This is window point (109, 34), while the page names (100, 30) as grabbed. The page's point
    // decides: the window ends at 622 - 100 = 522 and 348 - 30 = 318.
    desk.cursor = { x: 1131, y: 52 };
    drag("start", { x: 100, y: 30 });
    desk.cursor = { x: 622, y: 348 };
    await pass(20);
    expect(desk.window.bounds()).toMatchObject({ x: 522, y: 318 });
    drag("end");
    expect(savedPosition()).toEqual({ x: 522, y: 318, collapsed: false });
  });

  test("a pill that is dragged faster than its page can tell follows the cursor, not the page", async () => {
    desk.window.say("velmora-overlay:rect:", [PILL]);
    desk.cursor = { x: 1400, y: 500 };
    drag("start", { x: 100, y: 30 });
    desk.cursor = { x: 622, y: 348 };
    // Added up, these moves would throw the pill off. They are ignored because the cursor is
    // known, and as no time passes for a poll, the last look at "end" brings the window to the
    // cursor.
    for (const x of [300, 500, 700]) drag("move", { x, y: 30 });
    drag("end");
    expect(savedPosition()).toMatchObject({ x: 522, y: 318 });
  });

  test("a drag whose end is never told ends after 20 s, with the whole pill on the screen", async () => {
    draws(400);
    drag("start", { x: 20, y: 20 });
    // There is no cursor here, so the page's move counts: 1022 + 5020 - 20 = 6022, far off the
    // screen.
    drag("move", { x: 5020, y: 20 });
    expect(desk.window.bounds().x).toBe(6022);
    await pass(20_100);
    expect(overlay.isDragging).toBe(false);
    // Ending the drag also pulls the drawn 424 points back into view.
    expect(desk.window.bounds()).toMatchObject({ x: 1920 - 424, y: 18 });
  });
});

describe("popovers", () => {
  beforeEach(() => overlay.update({ ...WATCHING, phase: "in-trade", trade: { confirmed: true } }));

  test("only the levels editor has the keyboard, and gives it back once", () => {
    intend({ type: "open-levels" });
    expect(desk.window.focusable).toBe(true);
    intend({ type: "open-settings" });
    // The levels editor has already made way for the settings, so this late close must not give
    // the keyboard back a second time.
    intend({ type: "close-levels" });
    expect(desk.window.keyboard).toEqual(["taken", "given back"]);
    expect(desk.window.focusable).toBe(false);
    expect(lastUpdate()).toMatchObject({ settingsOpen: true, levelsOpen: false });
    intend({ type: "open-app" });
    expect(lastUpdate()).toMatchObject({ settingsOpen: false });
  });

  test("a popover that would hang below the screen lifts the pill for as long as it is open", () => {
    leaveAt(300, 960);
    intend({ type: "open-settings" });
    intend({ type: "open-levels" });
    // The settings need 336 points and the levels 312, so each stands as low as its height allows.
    // Only the window is lifted: the saved place stays at 960, and closing returns the pill there.
    expect(desk.window.bounds()).toEqual({ x: 300, y: 1040 - 312, width: 880, height: 312 });
    expect(savedPosition()).toMatchObject({ x: 300, y: 960 });
    intend({ type: "close-levels" });
    expect(desk.window.bounds()).toEqual({ x: 300, y: 960, width: 880, height: 64 });
  });

  test("a lifted pill that is dragged stays where it was left", () => {
    leaveAt(300, 960);
    intend({ type: "open-settings" });
    // Dragging makes the lifted place the chosen one, so closing the popover has no lower place to
    // return to.
    leaveAt(400, 1040 - 336);
    intend({ type: "close-settings" });
    expect(desk.window.bounds()).toMatchObject({ x: 400, y: 1040 - 336 });
  });

  test("a session that ends with the editor open gives the keyboard back, and the next begins without it", () => {
    intend({ type: "open-levels" });
    overlay.update({ phase: "idle", trade: null });
    expect(desk.window.keyboard).toEqual(["taken", "given back"]);
    overlay.update(WATCHING);
    expect(lastUpdate()).toMatchObject({ levelsOpen: false });
    // The height of the pill alone: the editor's room is gone as well.
    expect(desk.window.bounds().height).toBe(64);
  });

  test("every intent is passed on, a malformed one is not", () => {
    const heard = vi.fn();
    overlay.on("intent", heard);
    intend({ type: "stop" });
    // Not among the known intents, so listeners hear nothing of it.
    intend({ type: "buy" });
    expect(heard.mock.calls).toEqual([[{ type: "stop" }]]);
    expect(overlay.wasRecentlyInteractedWith()).toBe(true);
  });

  test("a refusal of typed levels stays until it is cleared", async () => {
    overlay.update({ ...WATCHING, levelsNotice: "No contract." });
    // An update that leaves the notice out keeps it; only an explicit null clears it.
    overlay.update(WATCHING);
    expect(lastUpdate()).toMatchObject({ levelsNotice: "No contract." });
    overlay.update({ ...WATCHING, levelsNotice: null });
    expect(lastUpdate()).not.toHaveProperty("levelsNotice");
  });
});

describe("where it stands", () => {
  const reopen = (position: object) => {
    // Has to be written before the overlay opens again, because the pill's window reads the file
    // only in its constructor.
    writeFileSync(join(desk.userData, "velmora-overlay-position.json"), JSON.stringify(position));
    overlay.destroy();
    open(desk.userData);
    return desk.window.bounds();
  };

  test("collapsed it is 58 by 58, also after a restart, and grows from its corner", () => {
    leaveAt(500, 300);
    intend({ type: "collapse", collapsed: true });
    // Collapsed, the window measures 34 + 2 * 12 = 58 points each way.
    expect(desk.window.bounds()).toEqual({ x: 500, y: 300, width: 58, height: 58 });
    expect(reopen(savedPosition())).toEqual({ x: 500, y: 300, width: 58, height: 58 });
    intend({ type: "collapse", collapsed: false });
    expect(desk.window.bounds()).toEqual({ x: 500, y: 300, width: 880, height: 64 });
  });

  test("the small pill at its display's edge unfolds into view and goes back where it was", () => {
    const [screen] = desk.screens;
    desk.useScreens(screen!, { ...screen!, id: 2, workArea: { ...screen!.workArea, x: 1920 } });
    intend({ type: "collapse", collapsed: true });
    draws(34);
    // The small pill ends exactly at the display's edge, 1862 + 58 = 1920.
    leaveAt(1862, 980);
    intend({ type: "collapse", collapsed: false });
    // Unfolded in place, 822 of its 880 points would lie on the second display. The upper left
    // corner decides, so it stays on the first one, at 1920 - 880 = 1040.
    expect(desk.window.bounds()).toEqual({ x: 1040, y: 976, width: 880, height: 64 });
    intend({ type: "open-settings" });
    intend({ type: "collapse", collapsed: true });
    // Folding returns to the place from before the unfolding, although the settings moved the
    // window in between.
    expect(desk.window.bounds()).toEqual({ x: 1862, y: 980, width: 58, height: 58 });
  });

  // The screen is 1920 wide, so a window at 1780 shows 140 points and one at 1781 shows 139, which
  // sends it to the default corner. An unusable place does not discard the stored `collapsed`: the
  // small pill stands at 1920 - 58 - 18 = 1844.
  test.each([
    ["140 points on the screen are enough", { x: 1780, y: 500 }, { x: 1780, y: 500 }],
    ["139 points are not", { x: 1781, y: 500 }, { x: 1022, y: 18 }],
    ["a place that is no number", { x: "left", y: 500, collapsed: true }, { x: 1844, y: 18, width: 58 }],
  ])("%s", (_, position, expected) => {
    expect(reopen(position)).toMatchObject(expected);
  });

  test("left over the edge, all of it comes back, also when it gets shorter", () => {
    draws(700);
    leaveAt(-500, 18);
    // The corrected place is what gets saved, so a pill that becomes shorter does not drift back
    // towards -500.
    expect(savedPosition()).toMatchObject({ x: 0 });
    draws(376);
    intend({ type: "collapse", collapsed: true });
    draws(34);
    expect(desk.window.bounds()).toMatchObject({ x: 0, width: 58 });
  });

  describe("on a monitor of 2560 points, and then on one of 1920", () => {
    const monitor = (width: number): Display => {
      const area = { x: 0, y: 0, width, height: 1040 };
      return { id: width, bounds: area, workArea: area, scaleFactor: 1 };
    };
    const [large, small] = [monitor(2560), monitor(1920)];
    const restartOn = (screen: Display) => {
      overlay.destroy();
      open(desk.userData, screen);
      draws(400);
    };
    const left = () => desk.window.bounds().x;
    beforeEach(() => restartOn(large));

    test("it stands in the corner of either while nobody has put it elsewhere", () => {
      expect(left()).toBe(1662);
      // Folding and unfolding must not count as choosing a place. Otherwise 1662 would be kept,
      // and the small monitor would show the pill at 1496 instead of in its own corner at 1022.
      for (const collapsed of [true, false]) intend({ type: "collapse", collapsed });
      desk.useScreens(small);
      expect(left()).toBe(1022);
      desk.useScreens(large);
      restartOn(small);
      expect(left()).toBe(1022);
    });

    test("all of it can be seen, and on the large one it is where the trader left it", () => {
      leaveAt(1700, 500);
      desk.useScreens(small);
      // 1700 remains the pill's own place while the window stands at 1496. Saving 1496 here would
      // lose the trader's choice for the large monitor.
      expect(left()).toBe(1920 - 424);
      desk.useScreens(large);
      expect(left()).toBe(1700);
      restartOn(small);
      expect(left()).toBe(1920 - 424);
      restartOn(large);
      expect(desk.window.bounds()).toMatchObject({ x: 1700, y: 500 });
    });
  });

  test("at the right edge it makes room for a trade's figures, but not under the pointer, and goes back", async () => {
    overlay.update(WATCHING);
    await pass();
    draws(330);
    // With 330 drawn, the pill and its margins end exactly at the edge: 1566 + 354 = 1920.
    leaveAt(1566, 500);
    desk.cursor = { x: 1600, y: 530 };
    await pass(20);
    draws(600);
    // 624 points no longer fit, but the cursor is on the pill, and a move now could slide a
    // different button under it.
    expect(desk.window.bounds().x).toBe(1566);
    desk.cursor = { x: 1000, y: 530 };
    await pass(20);
    expect(desk.window.bounds().x).toBe(1920 - 624);
    draws(330);
    // Making room did not change the pill's own place, so it returns once it is short enough.
    expect(desk.window.bounds().x).toBe(1566);
  });

  test("it comes back from a display that was taken away, and returns with it", () => {
    const [screen] = desk.screens;
    const second = { ...screen!, id: 2, workArea: { x: 1920, y: 0, width: 1920, height: 1080 } };
    desk.useScreens(screen!, second);
    draws(400);
    leaveAt(2500, 900);
    desk.useScreens(screen!);
    // The chosen place is out of reach but not forgotten, which is why the returning display gets
    // the pill back at 2500.
    expect(desk.window.bounds()).toMatchObject({ x: 1920 - 424, y: 900 });
    desk.useScreens(screen!, second);
    expect(desk.window.bounds()).toMatchObject({ x: 2500, y: 900 });
  });
});

describe("the guided tour", () => {
  const press = (action: string) => desk.window.say("velmora-overlay:tutorial:", action);
  beforeEach(async () => {
    // Set before the first update, so that the tour has an account to belong to.
    account = "ada";
    overlay.update(WATCHING);
    await pass();
  });

  test("has room while it shows, and makes way for settings and trades", () => {
    expect(lastUpdate()).toMatchObject({ tutorial: { step: 0, total: 5 } });
    expect(desk.window.bounds().height).toBe(336);
    intend({ type: "open-settings" });
    expect(lastUpdate()).toMatchObject({ tutorial: null });
    press("replay");
    expect(lastUpdate()).toMatchObject({ settingsOpen: false, tutorial: { step: 0 } });
    // A confirmed trade takes the tour's room away: the window shrinks from 336 to the pill's 64.
    overlay.update({ ...WATCHING, trade: { confirmed: true } });
    expect(desk.window.bounds().height).toBe(64);
  });

  test("can be read to its end at the lower edge of the screen", () => {
    intend({ type: "collapse", collapsed: true });
    leaveAt(1500, 900);
    intend({ type: "collapse", collapsed: false });
    // The tour needs 336 points below the window's top, so unfolding lifts the pill from 900 to
    // 704.
    expect(desk.window.bounds()).toEqual({ x: 1040, y: 1040 - 336, width: 880, height: 336 });
  });

  test("a press meant for another account's card counts for nobody", () => {
    // The account changes without an update, so the card on show is still the previous account's
    // when "skip" arrives. The new account must find its tour at the first step.
    account = "bea";
    press("skip");
    overlay.update(WATCHING);
    expect(lastUpdate()).toMatchObject({ tutorial: { step: 0 } });
  });
});

test("it is kept out of recordings unless the trader wants it in them", () => {
  expect(desk.window.protectedFromCapture).toBe(true);
  overlay.update({ ...WATCHING, overlayCaptureEnabled: true });
  // An update without the setting must not turn the protection on again.
  overlay.update(WATCHING);
  expect(desk.window.protectedFromCapture).toBe(false);
});
