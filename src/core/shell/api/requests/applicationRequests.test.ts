import { expect, onTestFinished, test, vi } from "vitest";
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
