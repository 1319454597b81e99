import { stat } from "node:fs/promises";
import { z } from "zod";
import type { CloudRenderStage } from "#contract/desktopApi.ts";
import {
  type CloudRenderJob,
  type DownloadKind,
  type InputUploads,
  inputUploadsSchema,
  isJobDone,
  isJobLive,
  jobErrorText,
} from "#contract/service/renders.ts";
import { isNodeError, parseJson, type Sleep } from "#core/common/index.ts";
import { clamp } from "#model/clamp.ts";
import { CloudRenderFailure, CloudRenderFallback } from "../project/failures.ts";
import type { SecretBox } from "../storage/secretBox.ts";
import type { SessionAddressCheck } from "../storage/sessionAddress.ts";
import {
  downloadInRoom,
  downloadVerified,
  holdsFile,
  type RoomForFiles,
  SHA256_ANY_CASE,
} from "../storage/verifiedDownload.ts";
import { uploadInputs } from "./inputUploads.ts";
import type { RenderApi } from "./renderApi.ts";
import type { CloudRenderJobEntry, SavedRequests } from "./savedRequests.ts";

const POLL_INTERVAL_MS = 5000;
const MAX_DOWNLOAD_BYTES = { final: 256 * 1024 ** 2, preview: 128 * 1024 ** 2 };
/** The progress of the whole export when its uploads have ended, and when its job has. */
const UPLOADED = 0.25;
const RENDERED = 0.85;

const ticketSchema = z.object({
  url: z.url(),
  bytes: z.int().positive(),
  sha256: z.string().regex(SHA256_ANY_CASE),
});

const DOWNLOAD_FAILURES = {
  refused: (status: number) => `Cloud download failed (${status}). Reopen the app to resume.`,
  tooLong: "Cloud download exceeded its verified size.",
  damaged: "The cloud video did not pass its integrity check.",
};

export interface RunTools {
  api: RenderApi;
  apiOrigin: string;
  saved: SavedRequests;
  secretBox: SecretBox;
  checkSessionAddress: SessionAddressCheck;
  room: RoomForFiles;
  sleep: Sleep;
  signal: AbortSignal;
  /** Fails once the request is stopped, is no longer covered, or its account no longer signed in. */
  assertMayGoOn(): void;
  progress(ratio: number, stage: CloudRenderStage): void;
  tell(title: string, sentence: string): void;
}

/** Takes a saved request from its first missing step to its verified files. Each step is saved before the next. */
export class RenderRun {
  constructor(
    private readonly entry: CloudRenderJobEntry,
    private readonly use: RunTools,
  ) {}

  async run(): Promise<CloudRenderJob> {
    const { entry, use } = this;
    use.assertMayGoOn();
    if (!entry.submitted) await this.submit();
    const job = await this.finishedJob();
    const withPreview = entry.recipe.generatePreview !== false;
    use.tell(
      "Cloud render complete",
      `Downloading the finished video${withPreview ? " and editor preview" : ""}.`,
    );
    await use.saved.rememberSources(entry.accountId, [job]);
    use.progress(RENDERED, "downloading");
    await this.download("final", entry.outputPath);
    if (withPreview) await this.download("preview", entry.previewPath);
    use.assertMayGoOn();
    use.progress(1, "downloading");
    return job;
  }

  private async submit(): Promise<void> {
    const { entry, use } = this;
    const uploads = (await this.savedUploads()) ?? (await this.create());
    if (entry.sourceReused) {
      use.progress(UPLOADED, "connecting");
      use.tell(
        "Reusing cloud footage",
        "Your original recording is already in the cloud. Sending only the updated edit.",
      );
    } else if (entry.sourceClipId) {
      const again = entry.clip.cloudSource
        ? "Reopen the clip and try exporting again."
        : "Try exporting again.";
      throw new CloudRenderFailure("ended", `The cloud could not reuse this clip's source footage. ${again}`);
    } else {
      use.assertMayGoOn();
      use.progress(0, "uploading");
      use.tell(
        "Uploading original footage",
        "Your PC is sending recording segments directly to cloud storage.",
      );
      const onProgress = (ratio: number) => use.progress(ratio * UPLOADED, "uploading");
      await uploadInputs(entry.inputs, uploads, { ...use, onProgress });
    }
    use.assertMayGoOn();
    await use.api.submit(entry.jobId!, use.signal);
    await use.saved.update(entry, { submitted: true, sealedUploads: undefined, uploads: undefined });
    use.progress(UPLOADED, "queued");
    use.tell("Queued for cloud rendering", "You can keep trading while the cloud processes your video.");
  }

  private async savedUploads(): Promise<InputUploads | undefined> {
    const { sealedUploads, uploads } = this.entry;
    const text = sealedUploads && (await this.use.secretBox.open(sealedUploads));
    return inputUploadsSchema.safeParse(text ? parseJson(text) : uploads).data;
  }

  private async create(): Promise<InputUploads> {
    const { entry, use } = this;
    use.progress(0, "connecting");
    use.tell(
      "Preparing cloud uploads",
      `Opening secure upload sessions for ${entry.inputs.length} original recording files.`,
    );
    await use.saved.update(entry, { announced: true });
    const { job, uploads } = await use.api.create(entry, use.signal);
    await use.saved.update(entry, {
      jobId: job.id,
      sourceReused: job.source_reused === true,
      sealedUploads: (await use.secretBox.seal(JSON.stringify(uploads))) ?? undefined,
    });
    return uploads;
  }

  private async finishedJob(): Promise<CloudRenderJob> {
    const { entry, use } = this;
    for (;;) {
      use.assertMayGoOn();
      const job = await use.api.read(entry.jobId!, use.signal);
      use.assertMayGoOn();
      if (isJobDone(job)) return job;
      if (!isJobLive(job)) {
        const reason =
          jobErrorText(job) ?? `Cloud rendering ${job.status}. Original footage is still available locally.`;
        throw job.status === "cancelled"
          ? new CloudRenderFailure("cancelled", reason)
          : new CloudRenderFallback(reason);
      }
      const running = job.status === "running";
      if (running) use.tell("Rendering in the cloud", "Applying your layout, edits and export quality.");
      const share = clamp(job.progress ?? 0, 0, 1);
      use.progress(UPLOADED + (RENDERED - UPLOADED) * share, running ? "rendering" : "queued");
      await use.sleep(POLL_INTERVAL_MS, use.signal);
    }
  }

  private async download(kind: DownloadKind, path: string): Promise<void> {
    const { entry, use } = this;
    if (!(await this.isDownloaded(kind, path))) {
      // The first ticket tells how large the file is. There are only a few, so the next is not spent on a full disk.
      const bytes = entry.downloads?.[kind]?.bytes ?? 0;
      await downloadInRoom(use.room, bytes, path, use.signal, (signal) => this.receive(kind, path, signal));
    }
    use.assertMayGoOn();
    await use.api.acknowledge(entry.jobId!, kind);
  }

  private async receive(kind: DownloadKind, path: string, signal: AbortSignal): Promise<void> {
    const { entry, use } = this;
    use.assertMayGoOn();
    const ticket = ticketSchema.safeParse(await use.api.ticket(entry.jobId!, kind)).data;
    if (!ticket || new URL(ticket.url).origin !== use.apiOrigin || ticket.bytes > MAX_DOWNLOAD_BYTES[kind])
      throw new Error("The cloud download response is invalid.");
    const { url, ...expected } = ticket;
    await use.saved.update(entry, { downloads: { ...entry.downloads, [kind]: expected } });
    await downloadVerified(url, path, expected, { signal, failures: DOWNLOAD_FAILURES });
  }

  /** Any other file at the path is the user's, and is never replaced. */
  private async isDownloaded(kind: DownloadKind, path: string): Promise<boolean> {
    const file = await stat(path).catch((error) =>
      isNodeError(error, "ENOENT") ? null : Promise.reject(error),
    );
    if (!file) return false;
    const expected = this.entry.downloads?.[kind];
    if (expected?.bytes !== file.size)
      throw new Error(
        "A different file already occupies the cloud export destination. Move that file before resuming this download.",
      );
    if (await holdsFile(path, expected, this.use.signal)) return true;
    throw new Error(
      "The downloaded cloud video changed on disk. Move that file before resuming this download.",
    );
  }
}
