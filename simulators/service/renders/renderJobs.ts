/*
 * Takes orders for renders and carries them through upload, queue and rendering, and on request
 * into the account's library. `create` finds footage to use again or opens an upload session for
 * each input; `submit` verifies the uploads and appends the job to a promise chain, which keeps
 * renders one after another. The job object is the state that all steps share. Cancelling only
 * changes its status, so the asynchronous steps look at it again after they have waited.
 */
import { isDeepStrictEqual } from "node:util";
import { z } from "zod";
import { type DownloadKind, isJobLive } from "#contract/service/renders.ts";
import { type Account, randomId } from "../accounts.ts";
import type { ServiceClock } from "../clock.ts";
import { type ClipLibrary, projectObject } from "../library/clipLibrary.ts";
import { createClipSchema, inputsSchema } from "../library/clipSchemas.ts";
import type { ObjectStore, StorageSession, StoredFile } from "../library/objectStore.ts";
import { parse, Refusal } from "../refusal.ts";
import { type Footage, RenderFarm, recipeSchema } from "./renderFarm.ts";

const SOURCE_LIFETIME_MS = 24 * 3_600_000;

/**
 * The recipe stays as it was sent: `create` checks it, `render` parses it again, and a library
 * project stores it unchanged. The final rule demands metadata exactly when the video is to go to
 * the library, which `keepInLibrary` relies on.
 */
export const orderSchema = z
  .strictObject({
    clip_id: z.string().min(1),
    recipe_version: z.literal(1),
    recipe: z.unknown(),
    inputs: inputsSchema,
    sync_to_cloud: z.boolean(),
    source_job_id: z.string().optional(),
    source_clip_id: z.string().optional(),
    library_metadata: createClipSchema.optional(),
  })
  .refine((order) => order.sync_to_cloud === (order.library_metadata !== undefined));
type Order = z.infer<typeof orderSchema>;

export interface RenderJob {
  id: string;
  account: Account;
  /** The idempotency key that it was created under. */
  key: string;
  order: Order;
  status: "awaiting_upload" | "queued" | "running" | "succeeded" | "failed" | "cancelled" | "expired";
  progress: number;
  /** The upload sessions by input id. There are none when recordings that were uploaded earlier are used again. */
  sessions: Map<string, StorageSession>;
  /**
   * Set at creation if earlier recordings serve again, otherwise by `submit` once the uploads are
   * verified.
   */
  footage?: Footage;
  /**
   * Empty until the render succeeds.
   */
  files: Partial<Record<DownloadKind, StoredFile>>;
  tickets: DownloadKind[];
  acknowledged: DownloadKind[];
  sync_to_cloud: boolean;
  error?: string;
  result?: object;
  created_at: string;
  completed_at?: string;
  source_expires_at?: string;
}

/** The render jobs of all accounts. One is rendered at a time. */
export class RenderJobs {
  /** Newest first. A test removes one to make the service forget it. */
  all: RenderJob[] = [];
  private readonly farm: RenderFarm;
  private queue: Promise<unknown> = Promise.resolve();

  constructor(
    private readonly clock: ServiceClock,
    private readonly storage: ObjectStore,
    private readonly clips: ClipLibrary,
  ) {
    this.farm = new RenderFarm(storage);
  }

  of(account: Account): RenderJob[] {
    return this.all.filter((job) => job.account === account);
  }

  /**
   * Repeating an order under the same key answers the earlier job, whatever its status, and opens
   * no new sessions. Both the key and the recipe are checked before anything is allocated in
   * storage.
   */
  create(account: Account, key: string, order: Order): RenderJob {
    const earlier = this.of(account).find((job) => job.key === key);
    if (earlier && isDeepStrictEqual(earlier.order, order)) return earlier;
    if (earlier) throw new Refusal(409, "idempotency_mismatch", "This key was used for another render.");
    if (parse(recipeSchema, order.recipe).clip.id !== order.clip_id)
      throw new Refusal(400, "invalid_request", "The recipe is another clip's.");
    const footage = this.reusableFootage(account, order);
    const missing = footage ? [] : order.inputs;
    const job: RenderJob = {
      id: randomId("job"),
      account,
      key,
      order,
      footage,
      status: "awaiting_upload",
      progress: 0,
      sessions: new Map(
        missing.map(({ id, bytes, content_type }) => [id, this.storage.open(bytes, content_type)]),
      ),
      files: {},
      tickets: [],
      acknowledged: [],
      sync_to_cloud: order.sync_to_cloud,
      created_at: this.clock.iso(),
    };
    this.all.unshift(job);
    return job;
  }

  /** A job that was submitted before stays as it is. */
  async submit(job: RenderJob): Promise<void> {
    if (job.status !== "awaiting_upload") return;
    // If an upload is incomplete or differs, this throws and the job goes on awaiting its upload,
    // so it can be submitted again.
    job.footage ??= await this.uploadedFootage(job);
    // Sealing takes time, in which the job may have been cancelled or queued by a second
    // submission. Without this check it could be revived or rendered twice.
    if (job.status !== "awaiting_upload") return;
    job.status = "queued";
    // `render` records a failure in the job and doesn't reject, so the chain goes on to the next
    // job.
    this.queue = this.queue.then(() => this.render(job));
  }

  /**
   * A job that is no longer live keeps its status, but its sessions are closed all the same. A
   * render under way isn't interrupted; `render` drops its outcome when it sees the status.
   */
  cancel(job: RenderJob): void {
    if (isJobLive(job)) job.status = "cancelled";
    for (const session of job.sessions.values()) this.storage.close(session);
  }

  /** Jobs submitted from now on stay queued until the answered function is called. */
  hold(): () => void {
    let release = () => {};
    const released = new Promise<void>((resolve) => {
      release = resolve;
    });
    // Jobs already in the chain run first; those added later wait behind this promise.
    this.queue = this.queue.then(() => released);
    return release;
  }

  stop(): void {
    // Cancelled before the programs are killed, so that the errors this causes don't mark the jobs
    // as failed, and those still queued return at once.
    for (const job of this.all) this.cancel(job);
    this.farm.stop();
  }

  private reusableFootage(account: Account, order: Order): Footage | undefined {
    const clip = this.clips.find(account, order.source_clip_id ?? "");
    const { editable_source: source, editable_camera: camera } = clip?.objects ?? {};
    // Copies, since the library may replace its own before the job runs.
    if (source && isDeepStrictEqual(clip?.project?.inputs, order.inputs))
      return {
        type: "library",
        source: this.storage.copy(source),
        camera: camera && this.storage.copy(camera),
      };
    const job = this.of(account).find(({ id }) => id === order.source_job_id);
    // A job that goes to the library lends its footage without a time limit, any other for 24
    // hours after it succeeded. In both cases the inputs must be the same, in the same order.
    const isKept = job?.sync_to_cloud || Date.parse(job?.source_expires_at ?? "") > this.clock.now();
    return isKept && isDeepStrictEqual(job?.order.inputs, order.inputs) ? job?.footage : undefined;
  }

  private async uploadedFootage({ order, sessions }: RenderJob): Promise<Footage> {
    const files = new Map<string, StoredFile>();
    for (const { id, sha256 } of order.inputs) {
      // An incomplete session seals to undefined, so it fails the comparison below just like wrong
      // bytes. A sealed file has a path of its own and survives the closing of its session.
      const file = await this.storage.seal(sessions.get(id)!);
      if (file?.checksum_sha256 !== sha256)
        throw new Refusal(400, "invalid_request", `Storage does not hold the bytes of ${id}.`);
      files.set(id, file);
    }
    return { type: "inputs", files };
  }

  private async render(job: RenderJob): Promise<void> {
    // The job may have been cancelled while it stood in the queue.
    if (!isJobLive(job)) return;
    job.status = "running";
    try {
      const recipe = recipeSchema.parse(job.order.recipe);
      const { result, final, preview, camera } = await this.farm.render(recipe, job.footage!, (ratio) => {
        job.progress = ratio;
      });
      // Nothing is awaited from here to the success below, so a cancellation can't fall between
      // storing the files and setting the status.
      if (!isJobLive(job)) return;
      // The account's setting counts as it is now. It can turn syncing off, but never on for an
      // order that didn't ask for it.
      job.sync_to_cloud &&= job.account.cloud_sync_enabled;
      if (job.sync_to_cloud) this.keepInLibrary(job, final, preview, camera);
      job.files = recipe.generatePreview === false ? { final } : { final, preview };
      job.source_expires_at = new Date(this.clock.now() + SOURCE_LIFETIME_MS).toISOString();
      Object.assign(job, { status: "succeeded", progress: 1, result, completed_at: this.clock.iso() });
    } catch (error) {
      // A cancelled job keeps that status even if its render ends in an error.
      if (isJobLive(job)) Object.assign(job, { status: "failed", error: (error as Error).message });
    }
  }

  private keepInLibrary(
    { id, account, order }: RenderJob,
    final: StoredFile,
    source: StoredFile,
    camera?: StoredFile,
  ) {
    const { clips, storage } = this;
    const { clip_id, recipe, inputs } = order;
    const clip = clips.find(account, clip_id) ?? clips.add(account, order.library_metadata!);
    // A copy, because the job goes on offering its own `final` for download.
    clips.store(clip, "export", storage.copy(final));
    // Recordings from the same inputs are not replaced: other computers know the present ones by their checksums.
    if (!isDeepStrictEqual(clip.project?.inputs, inputs)) {
      clips.store(clip, "editable_source", storage.copy(source));
      // Handed over without a copy, since the job's files don't include the camera.
      if (camera) clips.store(clip, "editable_camera", camera);
    }
    // Reads the checksum from the clip, not from this render: with unchanged inputs the earlier
    // recordings are still the ones in the library.
    const recording = (kind: "editable_source" | "editable_camera") =>
      projectObject(clip, kind, clip.objects[kind]?.checksum_sha256 ?? "");
    // The first project gets revision 1, and each later render into the library adds 1.
    clip.project = {
      clip_id,
      recipe_version: 1,
      recipe,
      inputs,
      source_job_id: id,
      revision: (clip.project?.revision ?? 0) + 1,
      source: recording("editable_source"),
      camera: camera && recording("editable_camera"),
    };
  }
}
