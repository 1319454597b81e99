import { randomUUID } from "node:crypto";
import type { CameraDevice } from "#model/settings.ts";
import { cameraListPage } from "./cameraPages.ts";
import { type CameraShell, loadAndAwait, openHiddenPage } from "./hiddenPage.ts";

const MAX_TEXT = 512;
const isText = (value: unknown): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= MAX_TEXT;

/** The cameras as the recording page will see them. */
export async function listCameras(shell: CameraShell): Promise<CameraDevice[]> {
  const channel = `velmora:camera-devices:${randomUUID()}`;
  const window = openHiddenPage(shell, { cameraPicker: { send: { send: channel } } });
  try {
    const answer = new Promise<unknown>((resolve, reject) => {
      window.receive(channel, (message) => {
        const { devices, error } = (message ?? {}) as { devices?: unknown; error?: unknown };
        if (error) reject(new Error(String(error)));
        else resolve(devices);
      });
    });
    const devices = await loadAndAwait(
      window,
      cameraListPage(),
      answer,
      "Timed out while looking for cameras.",
    );
    return (Array.isArray(devices) ? devices : [])
      .filter((device) => isText(device?.id) && isText(device?.label))
      .map(({ id, label }) => ({ id, label }));
  } finally {
    window.destroy();
  }
}
