import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { stat } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { afterAll, beforeAll, describe, expect, type TestContext, test } from "vitest";
import type { DesktopApi, RequestKey, StartCaptureInput } from "#contract/desktopApi.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { clipSchema } from "#model/clip.ts";
import type { ScenarioStep } from "#simulators/capture-helper/scenario.ts";
import { ask, command, wholeClips } from "./driver/bridge.ts";
import { clipsOnDisk } from "./driver/clips.ts";
import { ELECTRON } from "./driver/electron.ts";
import { type DrivenApplication, type DrivenWindow, startApplication, waitUntil } from "./driver/index.ts";
import { isRunning } from "./driver/processes.ts";
import { CHART, cachedFootage, captureCache, playStep, simulatedChart } from "./driver/simulatedChart.ts";

const SESSION: StartCaptureInput = {
  source: CHART,
  settings: { postRollSeconds: 1, segmentSeconds: 2 },
};

type Answer = [RequestKey, unknown[], string | object];

/** Requests that would ask the user for something on a system where Velmora can record. */
const WITHOUT_CAPTURE: Answer[] =
  process.platform === "linux"
    ? [
        ["listCaptureSources", [], { sources: [], discovery: "unsupported" }],
        ["pickCaptureRegion", [{ sourceId: "window:1" }], { status: "unavailable" }],
        ["refreshPermissions", [], { platform: "linux" }],
        ["requestScreenPermission", [], { granted: false, requiresRestart: false }],
        ["saveDiagnosticFrame", [], "Velmora cannot record on Linux yet"],
        ["restartNativeHelper", [], { health: "unavailable" }],
      ]
    : [];

describe("on a desktop without a chart", () => {
  let application: DrivenApplication;
  let page: DrivenWindow;
  beforeAll(async () => {
    application = await startApplication();
    page = await application.window("Velmora");
  });
  afterAll(() => application?.quit());

  const unknownClip = "0b8f2a34-5a0e-4c8e-9d2b-1c2d3e4f5a6b";
  test.each<Answer>([
    ["bootstrap", [], { platform: process.platform, clips: [], account: { status: "ready" } }],
    ["cloudRenderStatus", [], { jobs: [], requirements: { status: "ready" } }],
    ["cancelCloudRender", ["../x"], "Invalid string"],
    ["captureSourceThumbnail", ["window:1", 20], "expected number to be >=64"],
    ["startCapture", [{ source: { id: "tab:1" } }], "Source ID must come from the native catalog."],
    ["stopCapture", [], { phase: "idle" }],
    ["updateSettings", [{ autoModeEnabled: true }], "autoModeEnabled"],
    ["updateSettings", [{ cloudRenderingEnabled: true }], "Sign in before enabling cloud rendering."],
    ["updateSettings", [{ bufferSeconds: 240 }], { bufferSeconds: 240 }],
    ["listCameraDevices", [], "Turn on Camera before choosing a source."],
    ["saveClipEdit", [unknownClip, {}], "segments"],
    ["setClipSymbol", [unknownClip, "N Q"], "A ticker is 1-32 characters"],
    ["setClipSymbol", [unknownClip, "NQ"], "That clip is no longer in the library."],
    ["getClipCloudProjectState", [unknownClip], "That clip is no longer in the library."],
    ["saveClipCloudEdits", [unknownClip], "Sign in before saving edited changes to the cloud."],
    ["ensureClipPreview", [unknownClip], "That clip is no longer in the library."],
    ["ensureCloudClipSource", [unknownClip], "That editable cloud clip is no longer in the library."],
    ["ensureSegmentProxy", [unknownClip, { start: 2, end: 1, speed: 20 }], "ends after it starts."],
    ["autoEdit", [unknownClip, { targetSeconds: 5 }], "targetSeconds"],
    ["mergeClips", [[unknownClip]], ">=2 items"],
    ["previewExportPlan", [unknownClip], "The requested clip no longer exists."],
    ["renderClip", [unknownClip, "wide"], "Invalid option"],
    ["renderClip", [unknownClip, "clean"], "The requested clip no longer exists."],
    ["renderClipWithLayout", [unknownClip, "none"], "That layout no longer exists."],
    ["saveLayout", [{ id: "", name: "x" }], "id: Too small"],
    ["getDiagnostics", [], { packaged: false, recentErrors: [] }],
    ...WITHOUT_CAPTURE,
  ])("%s %j", async (request, args, expected) => {
    const answer = ask(page, request, ...(args as never));
    if (typeof expected === "string") await expect(answer).rejects.toThrow(expected);
    else expect(await answer).toMatchObject(expected);
  });

  test.each<[RequestKey, unknown[], unknown]>([
    ["openPermissionSettings", ["display"], undefined],
    ["revealClip", [7], false],
    ["deleteClip", [unknownClip], false],
  ])("%s %j answers %j", async (request, args, expected) => {
    expect(await ask(page, request, ...(args as never))).toBe(expected);
  });

  test("layouts are listed, saved and deleted", async () => {
    const [first] = await ask(page, "listLayouts");
    const saved = await ask(page, "saveLayout", { ...first!, id: "own", name: "My own" });
    expect(saved.map(({ name }) => name)).toContain("My own");
    expect(await ask(page, "deleteLayout", "own")).toHaveLength(saved.length - 1);
  });

  test("a chosen picture arrives as its bytes, another file is refused", async () => {
    const picture = join(application.home, "me.PNG");
    writeFileSync(picture, "not really a picture");
    await application.chooseFiles(picture);
    expect(await ask(page, "pickImageFile")).toMatchObject({ name: "me.PNG", bytes: 20 });
    writeFileSync(join(application.home, "me.txt"), "text");
    await application.chooseFiles(join(application.home, "me.txt"));
    await expect(ask(page, "pickImageFile")).rejects.toThrow("That file is not a PNG, JPEG or WebP picture.");
  });

  test("a frame inside the page is refused, and the page cannot choose a channel", async () => {
    const requests = await page.evaluate<string[]>("Object.keys(velmora)");
    expect(requests).toContain("bootstrap");
    expect(requests).not.toContain("send");
    const answer = await page.evaluate(() => {
      const frame = document.createElement("iframe");
      document.body.append(frame);
      const { velmora } = frame.contentWindow as unknown as { velmora?: DesktopApi };
      return velmora?.bootstrap().then(
        () => "answered",
        (error: Error) => error.message,
      );
    });
    // In Electron a frame is not even given the bridge.
    if (ELECTRON) return expect(answer).toBeUndefined();
    expect(answer).toBe("This request did not come from the Velmora window and was refused.");
    expect(application.output).toMatch(/\[ipc\] refused a call from .* \(subframe\)/);
  });

  test("an account command is answered with a record, never an exception", async () => {
    expect(await command(page, { type: "account.get-state" })).toMatchObject({
      type: "state",
      account: { account: { status: "signed_out" } },
    });
    const unknown = { type: "account.delete" } as never;
    expect(await command(page, unknown)).toMatchObject({ error: { code: "invalid_request" } });
  });

  test("a click copies to the clipboard", async () => {
    await page.evaluate(() => {
      const copied = () => navigator.clipboard.writeText("a report").then(() => "copied", String);
      const button = document.createElement("button");
      button.textContent = "Copy it";
      button.style.cssText = "position:fixed;inset:0;z-index:9999";
      button.onclick = async () => {
        button.textContent = await copied();
      };
      document.body.append(button);
    });
    await page.click("Copy it");
    await page.waitForText("copied");
  });

  test("the page shows pictures of the application's folders and nothing else", async () => {
    const pixel = Buffer.from(
      "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
      "base64",
    );
    const folder = join(application.home, "Pictures/Velmora");
    const outside = join(application.home, "private.png");
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, "still + 1.png"), pixel);
    writeFileSync(outside, pixel);
    symlinkSync(outside, join(folder, "link.png"));
    const shows = (path: string) =>
      page.evaluate(
        (address: string) => {
          const picture = new Image();
          return new Promise<boolean>((resolve) => {
            picture.onload = () => resolve(true);
            picture.onerror = () => resolve(false);
            picture.src = address;
          });
        },
        `velmora-media://clip/?path=${encodeURIComponent(path)}`,
      );
    expect(await shows(join(folder, "still + 1.png"))).toBe(true);
    expect(await shows(join(folder, "link.png"))).toBe(false);
    expect(await shows(outside)).toBe(false);
  });
});

/** These tests wait for the chart most of the time, so they run side by side, each with an application of its own. */
describe.concurrent("beside a chart", () => {
  async function openBesideChart(
    steps: ScenarioStep[],
    { onTestFinished }: Pick<TestContext, "onTestFinished">,
  ) {
    const home = mkdtempSync(join(tmpdir(), "velmora-chart-"));
    onTestFinished(() => removeFolder(home));
    const environment = simulatedChart(home, "win32", { steps });
    const open = async () => {
      const application = await startApplication({ home, environment });
      onTestFinished(async () => void (await application.quit()));
      return { application, page: await application.window("Velmora") };
    };
    return { ...(await open()), openAgain: open };
  }
  const untilRecorded = ({ home }: DrivenApplication, seconds: number) =>
    waitUntil(
      `${seconds} s of the trade`,
      () =>
        cachedFootage(home).some(({ occurredAt, segments }) =>
          segments.some(({ endedAt }) => endedAt >= occurredAt! + seconds),
        ),
      100_000,
    );

  test("a trade becomes an exported video without a click, told in the corner of the screen", async (context) => {
    const { application, page } = await openBesideChart([{ at: 1, do: "trade", quantity: 2 }], context);
    await ask(page, "startCapture", SESSION);
    await untilRecorded(application, 1);
    playStep(application.home, { do: "trade", quantity: 0 });
    // Each card takes the place of the one before and leaves by itself, however slowly the test gets to look.
    const cardText = async () => (await application.window("Velmora notice", 0)).text();
    await waitUntil(
      "a card about the export",
      async () => /Rendering on this PC|Clip saved/.test(await cardText()),
      200_000,
    );
    const clip = await waitUntil(
      "the exported clip",
      async () => (await ask(page, "bootstrap")).clips.find(({ status }) => status === "ready"),
      100_000,
    );
    expect(clip).toMatchObject({ symbol: "NQ1!", side: "long", quantity: 2, verified: { height: 1080 } });
    const closedAt = clip.closedAt.replace(/[:.]/g, "-");
    expect(basename(clip.exportPath!)).toBe(`NQ1-${closedAt}-clean-1080p.mp4`);
    expect((await stat(clip.exportPath!)).size).toBe(clip.lastExport!.fileBytes);
  });

  test("a recorded clip is edited, previewed, exported through a layout, deleted and put back", async (context) => {
    const steps: ScenarioStep[] = [{ at: 1, do: "trade", quantity: 2 }];
    const { application, page, openAgain } = await openBesideChart(steps, context);
    await ask(page, "updateSettings", { autoExportEnabled: false });
    await ask(page, "startCapture", SESSION);
    await untilRecorded(application, 2.5);
    await ask(page, "stopCapture");
    const { id } = await waitUntil("the recorded clip", async () =>
      (await ask(page, "bootstrap")).clips.find(({ segments }) => segments.length > 0),
    );

    expect(await ask(page, "previewExportPlan", id)).toMatchObject({
      resolution: { width: 1920, height: 1080 },
      warnings: [expect.any(String), "This clip has no camera sound, so the export is silent either way."],
    });
    const options = {
      targetSeconds: 10,
      slowNearLevels: true,
      keepEventsRealTime: true,
      maxSpeed: 16,
    } as const;
    expect((await ask(page, "autoEdit", id, options)).plan.segments).not.toHaveLength(0);

    const fast = { start: 0, end: 2, speed: 20 };
    const edit = (...segments: (typeof fast)[]) => ({
      sourceDurationSeconds: 2.5,
      estimatedDurationSeconds: segments.reduce(
        (sum, { start, end, speed }) => sum + (end - start) / speed,
        0,
      ),
      segments: segments.map((segment) => ({ ...segment, kind: "quiet" as const })),
      overlays: [],
      updatedAt: new Date().toISOString(),
    });
    await expect(ask(page, "saveClipEdit", id, edit(fast, fast))).rejects.toThrow("non-overlapping");
    await ask(page, "saveClipEdit", id, edit(fast));
    const proxies = await Promise.all(
      [fast, fast].map((segment) => ask(page, "ensureSegmentProxy", id, segment)),
    );
    expect(proxies[0]).toEqual(proxies[1]);
    expect((await stat(proxies[0]!.path)).size).toBeGreaterThan(0);
    await ask(page, "saveClipEdit", id, edit({ ...fast, speed: 1 }));
    await expect(stat(proxies[0]!.path)).rejects.toThrow("ENOENT");
    expect(await ask(page, "setClipSymbol", id, " mes ")).toMatchObject({ clip: { symbol: "MES" } });

    const [layout] = await ask(page, "listLayouts");
    const exported = await ask(page, "renderClipWithLayout", id, layout!.id);
    expect(exported).toMatchObject({ status: "ready", lastExport: { layoutId: layout!.id }, symbol: "MES" });
    expect((await stat(exported.exportPath!)).size).toBeGreaterThan(0);
    // What the schema does not know is lost at the next start.
    expect(clipSchema.parse(exported)).toEqual(exported);

    expect(await ask(page, "deleteClip", id)).toBe(true);
    expect((await ask(page, "bootstrap")).clips).toEqual([]);
    await expect(stat(exported.vault!.directory)).rejects.toThrow("ENOENT");
    const cache = captureCache(application.home);
    await waitUntil(
      "the helper's copy to go",
      () => readdirSync(cache, { recursive: true }).join() === "manifests",
    );

    const trash = join(application.home, "data/Trash/files");
    renameSync(join(trash, readdirSync(trash)[0]!), exported.vault!.directory);
    await application.quit();
    const state = JSON.parse(readFileSync(join(application.home, "user-data/velmora-state.json"), "utf8"));
    expect(await clipsOnDisk(application.home)).toEqual([]);
    expect(state.deletedClipIds).toEqual([id]);
    expect(state).not.toHaveProperty("openTrade");
    const again = await openAgain();
    const stillOf = async () => (await ask(again.page, "bootstrap")).clips[0]?.thumbnailPath;
    const thumbnailPath = await waitUntil("a still of the clip", stillOf);
    expect((await stat(thumbnailPath)).size).toBeGreaterThan(0);
    // What a found folder says of files elsewhere does not count, and the helper's manifest left with the clip.
    const { manifestPath: _gone, ...own } = exported;
    expect(await wholeClips(again.page)).toEqual([{ ...own, thumbnailPath }]);
  });

  test("quitting during a trade loses nothing", async (context) => {
    const steps: ScenarioStep[] = [{ at: 1, do: "trade", quantity: 1 }];
    const { application, page, openAgain } = await openBesideChart(steps, context);
    await ask(page, "startCapture", SESSION);
    await untilRecorded(application, 2);
    expect(await application.quit()).toBe(0);

    const { page: next } = await openAgain();
    const exported = async () =>
      (await ask(next, "bootstrap")).clips.find(({ status }) => status === "ready");
    const clip = await waitUntil("the trade's video", exported, 100_000);
    expect(clip).toMatchObject({ symbol: "NQ1!", quantity: 1 });
    expect(clip.durationSeconds).toBeGreaterThan(1.5);
  });

  test("a helper that hangs does not keep the application from ending", async (context) => {
    context.skip(process.platform === "win32", "Windows cannot stop a process.");
    const { application, page } = await openBesideChart([], context);
    await ask(page, "startCapture", SESSION);
    const helper = (await ask(page, "bootstrap")).nativeEngine.identity!.processId;
    process.kill(helper, "SIGSTOP");
    application.askToQuit();
    await waitUntil("the page to be refused", () =>
      ask(page, "bootstrap").then(
        () => false,
        (error: Error) => error.message.includes("No handler registered"),
      ),
    );
    // Whoever asks twice does not cut the first quit short.
    expect(await application.quit()).toBe(0);
    expect(application.output).toMatch(
      /Shutdown deadline of 10000ms passed during: (capture|native helper)\. Exiting anyway\./,
    );
    // Whoever quits must not go on being recorded.
    await waitUntil("the helper to end", async () => !(await isRunning(helper)));
  });
});
