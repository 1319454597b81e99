import { once } from "node:events";
import type { Worker } from "node:worker_threads";
import type { Scan, ScanRequest } from "../reader/readChart.ts";
import { startReaderThread } from "../runtime.ts";

/** The first scan also starts the text recognition. */
const SCAN_PATIENCE_MS = 60_000;

/** One scan at a time. A thread that fails or hangs is replaced for the next. */
export class ReaderThread {
  private worker: Worker | undefined;

  async scan(request: ScanRequest): Promise<Scan> {
    this.worker ??= startReaderThread().on("error", () => this.stop());
    this.worker.postMessage(request);
    try {
      const [scan] = await once(this.worker, "message", { signal: AbortSignal.timeout(SCAN_PATIENCE_MS) });
      return scan;
    } catch (error) {
      this.stop();
      throw error;
    }
  }

  stop(): void {
    void this.worker?.terminate();
    this.worker = undefined;
  }
}
