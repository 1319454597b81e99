import { afterEach, describe, expect, test, vi } from "vitest";
import { proxyKeyFor } from "#model/editing/segmentProxy.ts";
import { segment } from "../testing/plannedClip.ts";
import { isRolling, type PlayerEvent, type PlayerSwapState, playerSwapReducer } from "./playerSwap.ts";
import { crossedBoundary, type Proxies, previewSourceFor } from "./previewSource.ts";
import { describeProxyWait, SegmentProxies } from "./segmentProxies.ts";

describe("what plays three seconds into a 4x segment", () => {
  const cue = { segmentIndex: 0, segment: segment(10, 20, 4), sourceSeconds: 13 };
  const key = proxyKeyFor(cue.segment);
  test.each<[string, Proxies, object, string]>([
    ["darwin", {}, { src: "file", rate: 4, seek: 13, end: 20 }, ""],
    [
      "win32",
      { [key]: { status: "rendering", ratio: 0.375 } },
      { src: "file", rate: 1 },
      " · preparing 4x preview 38%…",
    ],
    ["win32", { [key]: { status: "failed" } }, { src: "file", rate: 1 }, " · 4x preview failed, showing 1x"],
    [
      "win32",
      { [key]: { status: "ready", url: "proxy" } },
      { src: "proxy", rate: 1, seek: 0.75, end: 2.5 },
      "",
    ],
  ])("on %s with %j", (platform, proxies, expected, wait) => {
    const source = previewSourceFor(cue, "file", proxies, platform);
    expect(source).toMatchObject(expected);
    expect(describeProxyWait(undefined, source, 4)).toBe(wait);
  });
});

test("a fast segment is left two frames of the display before its end, not two of the recording", () => {
  const source = { src: "file", seek: 0, end: 10 };
  expect(crossedBoundary(9.8, { ...source, rate: 16 })).toBe(true);
  expect(crossedBoundary(9.8, { ...source, rate: 1 })).toBe(false);
});

describe("the two slots", () => {
  const at = (seek: number, src = "file") => ({ src, rate: 1, seek, end: seek + 5 });
  const want = (seek: number, src?: string): PlayerEvent => ({ kind: "want", source: at(seek, src) });
  const preload: PlayerEvent = { kind: "preload", source: at(20) };
  const ready: PlayerEvent = { kind: "standby-ready" };
  test.each<[string, PlayerEvent[], string]>([
    [
      "a prepared cut trades places without a seek",
      [preload, preload, ready, want(20)],
      "seat b 20, b rolls",
    ],
    ["an unprepared one holds the picture", [preload, want(20)], "seat b 20, a stands"],
    ["and goes on when it is ready", [preload, want(20), ready], "seat b 20, b rolls"],
    [
      "a pause meanwhile is kept",
      [want(0, "proxy"), { kind: "intent", playing: false }, ready],
      "seat b 0, b stands",
    ],
    [
      "a cut is prepared anew after a pause",
      [preload, ready, { kind: "intent", playing: false }, { kind: "intent", playing: true }, preload],
      "seat b 20, seat b 20, a rolls",
    ],
    ["a scrub moves the visible slot", [preload, ready, want(3)], "seat b 20, seat a 3, a rolls"],
    ["a scrub back calls the swap off", [want(0, "proxy"), want(3), ready], "seat b 0, seat a 3, a rolls"],
    [
      "a broken proxy leaves the file showing",
      [want(0, "proxy"), { kind: "failed", slot: "b" }],
      "seat b 0, a rolls",
    ],
  ])("%s", (_, events, story) => {
    let state: PlayerSwapState = { active: "a", showing: at(0), playing: true };
    const told = events.flatMap((event) => {
      const [next, command] = playerSwapReducer(state, event);
      state = next;
      return command ? [`${command.type} ${command.slot} ${command.source.seek}`] : [];
    });
    expect([...told, `${state.active} ${isRolling(state) ? "rolls" : "stands"}`].join(", ")).toBe(story);
  });
});

describe("proxies", () => {
  afterEach(() => void vi.useRealTimers());
  const fast = segment(0, 30, 24);
  const key = proxyKeyFor(fast);
  function start() {
    vi.useFakeTimers();
    const ensureSegmentProxy = vi.fn(async () => ({ path: "/proxy.mp4" }));
    const proxies = new SegmentProxies("clip", "linux", { ensureSegmentProxy });
    const settled = async () => {
      await vi.advanceTimersByTimeAsync(600);
      return [proxies.store.getState().proxies[key]?.status, ensureSegmentProxy.mock.calls.length];
    };
    return { proxies, settled };
  }

  test("only the plan that stood still is rendered, and a file that twice will not play has failed", async () => {
    const { proxies, settled } = start();
    proxies.want([segment(0, 30, 20)]);
    await vi.advanceTimersByTimeAsync(500);
    proxies.want([fast, fast, segment(30, 40, 16)]);
    expect(await settled()).toEqual(["ready", 1]);
    proxies.markUnplayable(key);
    expect(await settled()).toEqual(["ready", 2]);
    proxies.markUnplayable(key);
    expect(await settled()).toEqual(["failed", 2]);
  });

  test("one that a save deleted is rendered again after each undo", async () => {
    const { proxies, settled } = start();
    for (const round of [1, 2, 3]) {
      proxies.want([fast]);
      expect(await settled()).toEqual(["ready", round]);
      proxies.want([]);
      proxies.forgetAllBut([segment(0, 30)]);
    }
  });
});
