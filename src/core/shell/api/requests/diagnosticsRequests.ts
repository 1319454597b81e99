import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { readChartWatcherStatus } from "#core/capture/index.ts";
import { fileStamp } from "#core/common/index.ts";
import type { Handlers } from "../answering.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

const DIAGNOSTICS_TIMEOUT_MS = 10_000;
const FRAME_TIMEOUT_MS = 15_000;

/** What a user can see, save and restart when capture does not behave. */
export function diagnosticsRequests(
  services: Services,
  events: PageEvents,
): Handlers<"getDiagnostics" | "saveDiagnosticFrame" | "restartNativeHelper"> {
  const { shell, store, backend, permissions, controller, reconciler, account } = services;

  /** The helper's own word on its detector; nothing when it cannot say. */
  async function askDetector() {
    if (backend.getStatus().health !== "ready") return undefined;
    return backend.request("chartWatcherDiagnostics", {}, DIAGNOSTICS_TIMEOUT_MS).catch(() => undefined);
  }

  return {
    async getDiagnostics() {
      const answer = await askDetector();
      const capture = controller.getStatus();
      const nativeEngine = backend.getStatus();
      return {
        capturedAt: new Date().toISOString(),
        appVersion: shell.info.version,
        packaged: shell.info.packaged,
        permissions: await permissions.snapshot(),
        nativeEngine,
        capture,
        chartWatcher: (answer && readChartWatcherStatus(answer.status)) ?? capture.chartWatcher,
        detector: answer && {
          version: typeof answer.detectorVersion === "string" ? answer.detectorVersion : "unknown",
          requirements: texts(answer.requirements),
          limitations: texts(answer.limitations),
        },
        settings: store.getSettings(),
        outputDirectory: capture.outputDirectory,
        recentNativeLog: nativeEngine.recentLog,
        recentErrors: controller.getRecentErrors(),
        library: reconciler.lastReport(),
        cloudSync: account && {
          journalPath: account.cloud.journal.filePath,
          summary: account.cloud.journal.summary(),
          lastError: account.cloud.journal.lastError() ?? undefined,
        },
      };
    },

    async saveDiagnosticFrame() {
      const { supportsCapture, unavailableReason } = backend.descriptor;
      if (!supportsCapture)
        throw new Error(unavailableReason ?? "Velmora has no capture backend on this platform.");
      const { jpegBase64 } = await backend.request("diagnosticFrame", {}, FRAME_TIMEOUT_MS);
      const picture = Buffer.from(typeof jpegBase64 === "string" ? jpegBase64 : "", "base64");
      if (picture.length === 0) throw new Error("The capture helper has not decoded a frame yet.");
      const folder = join(shell.folder("pictures"), "Velmora", "Diagnostics");
      const path = join(folder, `frame-${fileStamp()}.jpg`);
      await mkdir(folder, { recursive: true });
      await writeFile(path, picture);
      return path;
    },

    async restartNativeHelper() {
      if (!backend.descriptor.supportsCapture) return backend.getStatus();
      const status = await backend.restart();
      events.send({ type: "native-status", payload: status });
      return status;
    },
  };
}

const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((text) => typeof text === "string") : [];
