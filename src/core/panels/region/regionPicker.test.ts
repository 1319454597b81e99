import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CaptureSource } from "#contract/capture.ts";
import { DeskStub } from "../testing/deskStub.ts";
import { CaptureRegionPicker, type RegionPickOptions } from "./regionPicker.ts";

const focusOutcome = { attempted: false, raised: false, detail: "" };
const source: CaptureSource = {
  id: "screen:1",
  kind: "screen",
  name: "Chart",
  bounds: { x: 0, y: 0, width: 1920, height: 1080 },
  boundsCoordinateSpace: "points",
  displayId: 1,
  isCapturable: true,
  discovery: "screencapturekit",
};

let desk: DeskStub;
let picker: CaptureRegionPicker;
beforeEach(() => {
  vi.useFakeTimers();
  desk = new DeskStub();
  picker = new CaptureRegionPicker(desk.shell, { tutorialAccountId: () => "ada", captureEnabled: false });
});
afterEach(() => {
  picker.destroy();
  vi.useRealTimers();
});

const pass = (milliseconds = 0) => vi.advanceTimersByTimeAsync(milliseconds);
const say = (kind: "intent" | "drag", body: object) => desk.window.say(`velmora-region:${kind}:`, body);
const lastUpdate = () => desk.window.updates.at(-1);
const start = (options?: RegionPickOptions) => {
  const picked = picker.pick(source, { focusOutcome, ...options });
  return { picked, opened: pass() };
};

test("the mobile shape over a whole screen is confirmed as fractions of it", async () => {
  const { picked, opened } = start();
  await opened;
  expect(desk.window.visible).toBe(true);
  expect(desk.window.bounds()).toEqual(source.bounds);
  say("intent", { type: "preset", preset: "panorama" });
  say("intent", { type: "preset", preset: "mobile-9-16" });
  expect(lastUpdate()).toMatchObject({ ratioLabel: "0.56:1", preset: "mobile-9-16" });
  say("intent", { type: "confirm" });
  expect(await picked).toMatchObject({
    status: "confirmed",
    region: { x: 0.341796875, y: 0, width: 0.31640625, height: 1 },
  });
  expect(desk.window.destroyed).toBe(true);
  expect(picker.isOpen).toBe(false);
  expect(picker.wasRecentlyInteractedWith()).toBe(true);
});

test("a stored region is restored, Escape cancels from anywhere", async () => {
  const { picked, opened } = start({ initial: { x: 0.25, y: 0.5, width: 0.5, height: 0.25 } });
  await opened;
  expect(lastUpdate()).toMatchObject({ rect: { x: 480, y: 540, width: 960, height: 270 }, preset: "full" });
  desk.shortcuts.get("Escape")!();
  expect(await picked).toMatchObject({ status: "cancelled" });
  expect(desk.shortcuts.size).toBe(0);
});

const LARGE = { width: 3840, height: 1080 };
const HERE = { width: 1920, height: 1080 };
const region = (width: number, framedIn?: typeof LARGE) => ({ x: 0, y: 0, width, height: 1, framedIn });
const TALL = { width: 1920, height: 2160 };
const BETWEEN_PANELS = { x: 0, y: 400 / 2160, width: 1, height: 1360 / 2160, framedIn: TALL };

test.each([
  [
    "that was framed in a larger one stays as it was",
    region(0.9, LARGE),
    { width: 1536 },
    region(0.9, LARGE),
  ],
  [
    "that has no room here between its panels stays as it was",
    BETWEEN_PANELS,
    { y: 370, height: 340 },
    BETWEEN_PANELS,
  ],
  [
    "that leaves out less of another chart here stays as it was",
    region(0.8, LARGE),
    { width: 1520 },
    region(0.8, LARGE),
  ],
  ["that was framed in one of unknown size is framed anew", region(0.9), { width: 1728 }, region(0.9, HERE)],
])("confirmed as it is shown over a source, a region %s", async (_, initial, rect, confirmed) => {
  const { picked, opened } = start({ initial });
  await opened;
  expect(lastUpdate()).toMatchObject({ rect: { x: 0, y: 0, width: 1920, height: 1080, ...rect } });
  say("intent", { type: "confirm" });
  expect(await picked).toMatchObject({ region: confirmed });
});

test("Enter confirms the rectangle from anywhere, once it has been seen", async () => {
  const { picked, opened } = start({ initial: { x: 0.25, y: 0.5, width: 0.5, height: 0.25 } });
  desk.shortcuts.get("Enter")!();
  expect(picker.isOpen, "the key was still down").toBe(true);
  await opened;
  desk.shortcuts.get("Enter")!();
  expect(await picked).toMatchObject({ status: "confirmed", region: { x: 0.25, y: 0.5 } });
  expect(desk.shortcuts.size).toBe(0);
});

test("a later pick cancels the one before, also while that one still brings its source forward", async () => {
  const first = start();
  await first.opened;
  const raising = picker.pick({ ...source, displayId: 1 }, {});
  const last = start();
  expect(await first.picked).toMatchObject({ status: "cancelled" });
  expect(await raising).toMatchObject({ status: "cancelled" });
  await last.opened;
  expect(desk.windows.filter(({ destroyed }) => !destroyed)).toHaveLength(1);
  say("intent", { type: "cancel" });
  await last.picked;
});

test("the cursor drives a drag, the page's own positions only where there is none", async () => {
  const { picked, opened } = start({ initial: { x: 0, y: 0, width: 0.5, height: 0.5 } });
  await opened;
  say("drag", { phase: "start", gesture: "move", x: 100, y: 100 });
  say("drag", { phase: "move", x: 160, y: 130 });
  expect(lastUpdate()).toMatchObject({ rect: { x: 60, y: 30 }, dragging: true, tutorial: null });
  say("drag", { phase: "end" });
  expect(lastUpdate()).toMatchObject({ dragging: false, tutorial: { step: 0 } });

  desk.cursor = { x: 500, y: 400 };
  say("drag", { phase: "start", gesture: "se", x: 0, y: 0 });
  say("drag", { phase: "move", x: 0, y: 0 });
  desk.cursor = { x: 700, y: 5000 };
  await pass(20);
  expect(lastUpdate()).toMatchObject({ rect: { x: 60, y: 30, width: 640, height: 1050 } });

  const before = desk.window.updates.length;
  await pass(500);
  expect(desk.window.updates).toHaveLength(before);
  await pass(20_000);
  expect(lastUpdate()).toMatchObject({ dragging: false });
  picker.destroy();
  expect(await picked).toMatchObject({ status: "cancelled" });
});

test("a press counts where it happened, though the cursor has moved on since", async () => {
  const { picked, opened } = start({ initial: { x: 0, y: 0, width: 0.1, height: 0.1 } });
  await opened;
  desk.cursor = { x: 930, y: 510 };
  say("drag", { phase: "start", gesture: "draw", x: 900, y: 500 });
  desk.cursor = { x: 1100, y: 600 };
  await pass(20);
  expect(lastUpdate()).toMatchObject({ rect: { x: 900, y: 500, width: 200, height: 100 } });
  picker.destroy();
  await picked;
});

test("the buttons are told which part of a window that hangs over the display's edges can be seen", async () => {
  const bounds = { x: -300, y: 600, width: 1200, height: 800 };
  void picker.pick({ ...source, kind: "window", bounds }, { focusOutcome });
  await pass();
  expect(lastUpdate()).toMatchObject({ inSight: { x: 300, y: 0, width: 900, height: 480 } });
});

test("a source without bounds is recorded whole", async () => {
  const nowhere = { ...source, displayId: undefined, bounds: { x: 0, y: 0, width: 0, height: 0 } };
  expect(await picker.pick(nowhere, { focusOutcome })).toMatchObject({
    status: "unavailable",
    reason: expect.stringContaining("Capture will use the whole source."),
  });
  expect(desk.windows).toHaveLength(0);
});
