import { expect, test, vi } from "vitest";
import type { CaptureSource } from "#contract/capture.ts";
import { deferred, startStore, state, toastTitles } from "../testing/testStore.ts";
import { isUsableCaptureSource } from "./sourceActions.ts";

const region = { x: 0.1, y: 0.1, width: 0.5, height: 0.5 };

async function readyToStart(...options: Parameters<typeof startStore>) {
  const { stub } = await startStore(...options);
  vi.spyOn(stub, "startCapture");
  vi.spyOn(stub, "pickCaptureRegion").mockResolvedValue({ status: "confirmed", region });
  await state().loadSources();
  const chart = state().sources.find((source) => source.appName === "TradingView")!;
  return { stub, chart };
}

test("source, region, session: the region is cut from the live source and the picker closes", async () => {
  const { stub, chart } = await readyToStart();
  state().setSourcePickerOpen(true);
  await state().startCapture(chart);
  expect(stub.startCapture).toHaveBeenCalledWith({
    source: expect.objectContaining({ id: chart.id, kind: "window" }),
    region,
  });
  expect(state()).toMatchObject({ sourcePickerOpen: false, captureStarting: false, captureRegion: region });
  expect(state().boot?.capture.phase).toBe("buffering");
});

test("a cancelled region starts nothing and says nothing", async () => {
  const { stub, chart } = await readyToStart();
  vi.mocked(stub.pickCaptureRegion).mockResolvedValue({ status: "cancelled" });
  await state().startCapture(chart);
  expect(stub.startCapture).not.toHaveBeenCalled();
  expect(state()).toMatchObject({
    sourcePickerOpen: true,
    captureStarting: false,
    captureStartError: undefined,
  });
});

test("without a region picker the whole source is recorded, and the user is told why", async () => {
  const { stub, chart } = await readyToStart();
  vi.mocked(stub.pickCaptureRegion).mockResolvedValue({ status: "unavailable", reason: "No bounds." });
  await state().startCapture(chart);
  // Even the whole source is sent as a region. Without one the core would take that of an earlier session.
  expect(vi.mocked(stub.startCapture).mock.calls[0]![0].region).toEqual({ x: 0, y: 0, width: 1, height: 1 });
  expect(state()).toMatchObject({ captureRegion: undefined, regionPickerNotice: "No bounds." });
});

test("a session that starts in error leaves the picker open with the reason", async () => {
  const { stub, chart } = await readyToStart();
  vi.mocked(stub.startCapture).mockResolvedValue({ ...state().boot!.capture, phase: "error" });
  await state().startCapture(chart);
  expect(state().captureStartError).toBe("The native capture engine returned an error.");
  expect(state().sourcePickerOpen).toBe(true);
  expect(toastTitles()).toEqual(["Capture did not start"]);
});

test("a refused Screen Recording is never called granted", async () => {
  const { stub, chart } = await readyToStart();
  const permissions = { ...state().boot!.permissions, screen: "denied" as const };
  stub.requestScreenPermission = async () => ({
    granted: false,
    requiresRestart: true,
    helperRestarted: false,
    permissions,
  });
  await state().requestScreenPermission();
  await state().startCapture(chart);
  expect(state().captureStartError).toBe(
    "Screen Recording is denied. Request access before starting native capture.",
  );

  stub.push({ type: "permissions", payload: { ...permissions, screen: "granted" } });
  await state().startCapture(chart);
  expect(state().captureStartError).toContain(
    "was granted, but macOS requires Velmora to be quit and reopened",
  );
  expect(stub.startCapture).not.toHaveBeenCalled();
});

test.each([
  ["a source that vanished", { id: "window:999" }, "no longer in the current native source list"],
  ["a source whose kind changed", { kind: "screen" }, "no longer in the current native source list"],
] as const)("%s is refused", async (_, change, reason) => {
  const { stub, chart } = await readyToStart();
  await state().startCapture({ ...chart, ...change });
  expect(state().captureStartError).toContain(reason);
  expect(stub.pickCaptureRegion).not.toHaveBeenCalled();
});

test("of two listings only the later one is kept, whichever answers last", async () => {
  const { stub } = await startStore();
  const slow = deferred<never>();
  stub.listCaptureSources = () => slow.promise;
  const first = state().loadSources();
  stub.listCaptureSources = async () => ({
    sources: [stub.sources[0]!, stub.sources[0]!, { ...stub.sources[1]!, id: "window:0", nativeWindowId: 0 }],
    discovery: "screencapturekit",
    screenPermission: true,
  });
  await state().loadSources();
  slow.reject(new Error("too late"));
  await first;
  expect(state()).toMatchObject({ sourcesDroppedCount: 1, sourcesError: undefined, toasts: [] });
  expect(state().sources).toEqual([stub.sources[0]]);
});

test("a newer run of thumbnails stops the older one, and an answer without a picture keeps the last one", async () => {
  const { stub } = await readyToStart();
  const [first, second] = state().sources.map((source) => source.id) as [string, string];
  const slow = deferred<string>();
  const ask = vi.spyOn(stub, "captureSourceThumbnail").mockReturnValueOnce(slow.promise);
  const older = state().refreshThumbnails([first, second]);
  ask.mockResolvedValue("data:image/jpeg;base64,new");
  await state().refreshThumbnails([first]);
  slow.resolve("data:image/jpeg;base64,old");
  await older;
  expect(ask).toHaveBeenCalledTimes(2);

  ask.mockResolvedValue("");
  await state().refreshThumbnails([first]);
  expect(state().thumbnails[first]).toBe("data:image/jpeg;base64,new");
  expect(state().thumbnailErrors[first]).toBe("The helper returned no image data for this source.");
});

const screen = { id: "screen:0", kind: "screen", name: "Display", nativeWindowId: 0 };
test.each<[Partial<CaptureSource>, boolean]>([
  [{ id: "window:42", kind: "window", name: "" }, true],
  [{ id: "screen:1:2", kind: "screen", name: "" }, true],
  [{ id: "window:42", kind: "screen", name: "" }, false],
  [{ id: "window:0", kind: "window", name: "" }, false],
  [{ ...screen, discovery: "win32-enumdisplaymonitors" } as Partial<CaptureSource>, true],
  [{ ...screen, discovery: "coregraphics" } as Partial<CaptureSource>, false],
  [{ id: "window:x", kind: "window", name: "" }, false],
])("usable source %j: %s", (source, usable) => {
  expect(isUsableCaptureSource(source)).toBe(usable);
});
