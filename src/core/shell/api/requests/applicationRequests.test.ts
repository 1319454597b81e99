import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { type CaptureBackend, PermissionService } from "#core/capture/index.ts";
import { silentLogger } from "#core/common/index.ts";
import { ClipStore } from "#core/library/index.ts";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { applicationRequests } from "./applicationRequests.ts";

test("a camera that is on, although that could not be written, is not shown as off", async () => {
  // A folder stands where the library is written.
  const store = new ClipStore(temporaryFolder(onTestFinished), {
    logger: silentLogger,
    retryDelayMilliseconds: 0,
  });
  const setSettings = vi.fn();
  const send = vi.fn();
  const services = {
    store,
    shell: { info: { platform: "linux" } },
    reconciler: { lastReport() {} },
    controller: { setSettings },
  } as unknown as Services;
  const { updateSettings } = applicationRequests(
    services,
    { send } as unknown as PageEvents,
    undefined,
    undefined,
  );

  await expect(updateSettings({ cameraEnabled: true })).rejects.toThrow(
    "Velmora could not save your settings",
  );
  const payload = expect.objectContaining({ cameraEnabled: true });
  expect(setSettings).toHaveBeenCalledWith(payload);
  expect(send).toHaveBeenCalledWith({ type: "settings-changed", payload });
});

test("a microphone is switched on also where Windows cannot say whether it may be used", async () => {
  const store = new ClipStore(join(temporaryFolder(onTestFinished), "state.json"), { logger: silentLogger });
  const shell = {
    info: { platform: "win32" },
    mediaAccessStatus(): string {
      throw new Error("The system did not answer.");
    },
  };
  const backend = { descriptor: { platform: "win32", supportsCapture: false } } as CaptureBackend;
  const services = {
    store,
    shell,
    permissions: new PermissionService(backend, shell),
    reconciler: { lastReport() {} },
    controller: { setSettings() {} },
  } as unknown as Services;
  const events = { send() {}, notify: vi.fn() };
  const { updateSettings } = applicationRequests(
    services,
    events as unknown as PageEvents,
    undefined,
    undefined,
  );
  expect(await updateSettings({ microphoneEnabled: true })).toMatchObject({ microphoneEnabled: true });
  expect(events.notify).not.toHaveBeenCalled();
});
