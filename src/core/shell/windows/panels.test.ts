import { EventEmitter } from "node:events";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { CaptureOverlayState } from "#contract/capture.ts";
import type { OverlayIntent } from "#contract/panels.ts";
import type { CaptureBackend, CaptureController } from "#core/capture/index.ts";
import type { ClipStore } from "#core/library/index.ts";
import { DeskStub } from "#core/panels/testing/deskStub.ts";
import { DEFAULT_SETTINGS } from "#model/settings.ts";
import { CapturePanels } from "./panels.ts";

const clips: Record<string, object> = {
  exported: { exportPath: "/clips/a/export.mp4", rawPath: "/clips/a/preview.mp4" },
  recorded: { rawPath: "/clips/b/preview.mp4" },
  fresh: {},
  moved: { exportPath: "/clips/c/moved-away.mp4" },
};

let desk: DeskStub;
let panels: CapturePanels;
/** What reached the session, the settings and the desktop, in order. */
let done: unknown[][];
let controller: EventEmitter;

beforeEach(() => {
  done = [];
  desk = new DeskStub();
  const note =
    (name: string, answer?: unknown) =>
    (...args: unknown[]) => {
      done.push([name, ...args]);
      return answer;
    };
  Object.assign(desk.shell, {
    async openPath(path: string) {
      if (path.includes("moved-away")) throw new Error("There is no such file.");
      note("open")(path);
    },
  });
  controller = Object.assign(new EventEmitter(), {
    getStatus: () => ({ phase: "in-trade", chartWatcher: { phase: "watching" } }),
    stop: note("stop"),
    setSettings: () => {},
    clearManualLevels: note("clear levels"),
    setManualLevels: note("levels", { applied: false, reason: "Not priced." }),
  });
  const store = {
    getSettings: () => ({ ...DEFAULT_SETTINGS, selectedSource: { id: "screen:1", kind: "screen" } }),
    updateSettings: async (patch: object) => note("settings")(patch),
    getClip: (id: string) => clips[id],
  };
  panels = new CapturePanels({
    shell: desk.shell,
    backend: { descriptor: { platform: "darwin" } } as CaptureBackend,
    controller: controller as unknown as CaptureController,
    store: store as unknown as ClipStore,
    showMainWindow: note("main window"),
    accountId: () => "local-device",
  });
});
afterEach(() => panels.dispose());

const intend = async (intent: OverlayIntent) => {
  desk.window.say("velmora-overlay:intent:", intent);
  await expect.poll(() => done).not.toEqual([]);
  await new Promise((resolve) => setImmediate(resolve));
};

test.each<[OverlayIntent, unknown[][]]>([
  [{ type: "stop" }, [["stop"]]],
  [{ type: "set-post-roll", seconds: 7 }, [["settings", { postRollSeconds: 7 }]]],
  [{ type: "open-clip", clipId: "exported" }, [["open", "/clips/a/export.mp4"]]],
  [{ type: "open-clip", clipId: "recorded" }, [["open", "/clips/b/preview.mp4"]]],
  [{ type: "open-clip", clipId: "fresh" }, [["main window"]]],
  [{ type: "open-clip", clipId: "gone" }, [["main window"]]],
  [{ type: "open-clip", clipId: "moved" }, [["main window"]]],
  [{ type: "set-levels", mode: "auto" }, [["clear levels"]]],
])("%j", async (intent, expected) => {
  await intend(intent);
  expect(done).toEqual(expected);
});

test("the page hears of a pre-roll that was changed on the pill", async () => {
  const heard: string[] = [];
  controller.on("event", ({ type }) => heard.push(type));
  await intend({ type: "set-pre-roll", seconds: 20 });
  expect(done).toEqual([["settings", { preRollSeconds: 20 }]]);
  expect(heard).toEqual(["settings-changed"]);
});

test("a trade reaches the pill, and a refusal of its typed levels says why", async () => {
  const overlay: CaptureOverlayState = { mode: "in-trade", symbol: "NQ1!", quantity: -2, side: "short" };
  controller.emit("overlay", overlay);
  expect(desk.window.updates.at(-1)).toMatchObject({ title: "NQ1!", levels: { canEdit: true } });
  await intend({ type: "set-levels", mode: "manual", entryPrice: 100, takeProfitPrice: 110 });
  expect(done).toEqual([["levels", { entryPrice: 100, takeProfitPrice: 110, stopLossPrice: undefined }]]);
  expect(desk.window.updates.at(-1)).toMatchObject({ levelsNotice: "Not priced." });
  controller.emit("overlay", { mode: "idle" });
  expect(desk.window.updates.at(-1)).toMatchObject({ title: "Watching", levels: { canEdit: false } });
});
