import { join } from "node:path";
import { z } from "zod";
import type { CreateClipRequest } from "#contract/service/clips.ts";
import { type CloudRenderJob, type DownloadKind, isJobDone } from "#contract/service/renders.ts";
import {
  parseJson,
  parseTime,
  quarantineFile,
  readFileOrNull,
  SerialQueue,
  systemClock,
  writeFileAtomic,
} from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import type { PreparedInputs } from "../project/prepareInputs.ts";
import type { ExpectedFile } from "../storage/verifiedDownload.ts";

/** A cloud export that has begun, with every step that it has taken. */
export interface CloudRenderJobEntry extends PreparedInputs {
  /** As it was when the export began, with the export's render revision. */
  clip: ClipRecord;
  accountId: string;
  /** The idempotency key of the job's creation. */
  requestId: string;
  /** The recipe's layout as the service is told of it; absent where it was told the recipe's own. */
  drawnLayout?: ClipLayout;
  outputPath: string;
  previewPath: string;
  syncToCloud: boolean;
  libraryMetadata?: CreateClipRequest;
  sourceJobId?: string;
  sourceClipId?: string;
  /** As in `RenderOrder`, until cloud rendering is switched off once more. */
  despiteSwitch?: boolean;
  byDefault?: boolean;
  /** False until the service is asked for the job, which it may make without its answer arriving here. */
  announced?: boolean;
  jobId?: string;
  /** The upload sessions, sealed; absent where this computer cannot seal. */
  sealedUploads?: string;
  /** The upload sessions in plain text, as they are no longer saved. */
  uploads?: unknown;
  sourceReused?: boolean;
  submitted?: boolean;
  /** The request was cancelled here, but the service may not know yet. */
  withdrawn?: boolean;
  downloads?: Partial<Record<DownloadKind, ExpectedFile>>;
}

const entryOutline = z.object({
  requestId: z.string(),
  accountId: z.string(),
  outputPath: z.string(),
  clip: z.object({ id: z.string() }),
  recipe: z.object({}),
  inputs: z.array(z.object({})),
});

const sourcesSchema = z.record(
  z.string(),
  z.object({
    jobId: z.string(),
    createdAt: z.string().nullish(),
    expiresAt: z.string(),
    persistent: z.boolean().optional(),
  }),
);
type CloudRenderSourceRecord = z.infer<typeof sourcesSchema>[string];

/** Recordings that expire sooner may be gone before a new job has read them. */
const REUSE_MARGIN_MS = 20 * 60_000;

const isReusable = ({ persistent, expiresAt }: CloudRenderSourceRecord) =>
  persistent || (parseTime(expiresAt) ?? 0) > Date.now() + REUSE_MARGIN_MS;

/** What outlives a restart: the exports under way, and the finished jobs whose recordings can serve again. */
export class SavedRequests {
  /** Never fails; answers whether the job file could be read. */
  readonly loaded: Promise<boolean>;
  private entries: CloudRenderJobEntry[] = [];
  private sources: Record<string, CloudRenderSourceRecord> = {};
  private isClosing = false;
  private readonly writes = new SerialQueue();
  private readonly journalPath: string;
  private readonly sourcesPath: string;

  constructor(directory: string) {
    this.journalPath = join(directory, "cloud-render-jobs.json");
    this.sourcesPath = join(directory, "cloud-render-sources.json");
    this.loaded = this.load();
  }

  of(accountId: string | null): CloudRenderJobEntry[] {
    return this.entries.filter((entry) => entry.accountId === accountId && !entry.withdrawn);
  }

  withdrawnOf(accountId: string | null): CloudRenderJobEntry[] {
    return this.entries.filter((entry) => entry.accountId === accountId && entry.withdrawn);
  }

  /** The clip's requests, whichever account made them. */
  ofClip(clipId: string): CloudRenderJobEntry[] {
    return this.entries.filter(({ clip, withdrawn }) => clip.id === clipId && !withdrawn);
  }

  has(entry: CloudRenderJobEntry): boolean {
    return this.entries.includes(entry) && !entry.withdrawn;
  }

  /** A request that could not be written has not begun. */
  async add(entry: CloudRenderJobEntry): Promise<void> {
    this.entries.push(entry);
    await this.save().catch((error) => {
      this.entries = this.entries.filter((other) => other !== entry);
      throw error;
    });
  }

  update(entry: CloudRenderJobEntry, steps: Partial<CloudRenderJobEntry>): Promise<void> {
    Object.assign(entry, steps);
    return this.save();
  }

  /** From now on no request is forgotten: what came of it may no longer be written down, and follows at the next start. */
  close(): void {
    this.isClosing = true;
  }

  /** Never fails. A request that a full disk keeps in the file ends again after the next start. */
  async remove(entry: CloudRenderJobEntry): Promise<void> {
    if (this.isClosing) return;
    this.entries = this.entries.filter((other) => other !== entry);
    await this.save().catch(() => {});
  }

  reusableJobId(accountId: string, clipId: string): string | undefined {
    const record = this.sources[`${accountId}:${clipId}`];
    return record && isReusable(record) ? record.jobId : undefined;
  }

  /** Never fails: what is not remembered is only uploaded again. */
  async rememberSources(accountId: string, jobs: CloudRenderJob[]): Promise<void> {
    await this.loaded;
    const before = this.sources;
    for (const job of jobs) {
      const { id: jobId, created_at: createdAt, source_expires_at: expiresAt } = job;
      if (!isJobDone(job) || !expiresAt) continue;
      const record = { jobId, createdAt, expiresAt, persistent: job.sync_to_cloud || undefined };
      const key = `${accountId}:${job.clip_id}`;
      const known = this.sources[key];
      const isNewer = !known || (parseTime(known.createdAt) ?? 0) < (parseTime(createdAt) ?? 0);
      if (isNewer && isReusable(record)) this.sources = { ...this.sources, [key]: record };
    }
    if (this.sources !== before) await this.write(this.sourcesPath, this.sources).catch(() => {});
  }

  private async load(): Promise<boolean> {
    const sources = await readFileOrNull(this.sourcesPath).catch(() => null);
    this.sources = sourcesSchema.safeParse(sources && parseJson(sources)).data ?? {};

    const stored = await readFileOrNull(this.journalPath).then(
      (bytes) => (bytes ? parseJson(bytes) : []),
      () => undefined,
    );
    if (Array.isArray(stored)) {
      this.entries = stored.filter((entry) => entryOutline.safeParse(entry).success);
      if (this.entries.length === stored.length) return true;
    }
    await quarantineFile(this.journalPath, systemClock);
    await this.save().catch(() => {});
    return false;
  }

  private save(): Promise<void> {
    return this.write(this.journalPath, this.entries);
  }

  private write(path: string, content: object): Promise<void> {
    const text = JSON.stringify(content);
    return this.writes.run(() => writeFileAtomic(path, text));
  }
}
