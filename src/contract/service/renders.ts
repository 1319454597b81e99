import { z } from "zod";
import type { CreateClipRequest } from "./clips.ts";

/** What core and service say to each other about exports that are rendered in the cloud. */

export interface CreateRenderRequest {
  clip_id: string;
  recipe_version: 1;
  recipe: unknown;
  inputs: unknown[];
  /** The service also keeps the video and its editable project in the account's library. */
  sync_to_cloud: boolean;
  /** An earlier job whose recordings may serve again. */
  source_job_id?: string;
  /** The clip of the cloud library whose recordings have to serve. */
  source_clip_id?: string;
  library_metadata?: CreateClipRequest;
}

const text = z.string().nullish();

/** The service has two names each for a job's status and its queue. */
export const cloudRenderJobSchema = z
  .looseObject({
    id: z.string().regex(/^[\w-]{1,80}$/),
    clip_id: text,
    status: text,
    state: text,
    queue: text,
    queue_class: text,
    progress: z.number().nullish(),
    error: z.union([z.string(), z.looseObject({ message: text })]).nullish(),
    created_at: text,
    completed_at: text,
    source_expires_at: text,
    sync_to_cloud: z.boolean().nullish(),
    source_reused: z.boolean().nullish(),
    /** The facts of the finished video. */
    result: z.unknown().optional(),
  })
  .transform((job) => ({
    ...job,
    status: job.status ?? job.state ?? "queued",
    queue: job.queue ?? job.queue_class,
  }));
export type CloudRenderJob = z.infer<typeof cloudRenderJobSchema>;

export interface RenderList {
  jobs: CloudRenderJob[];
  settings?: { cloud_rendering_enabled: boolean };
}

export const inputUploadsSchema = z.array(z.object({ input_id: z.string(), session_uri: z.string() }));
export type InputUploads = z.infer<typeof inputUploadsSchema>;

/** The finished video, and a playable one of the whole recording for the editor. */
export const DOWNLOAD_KINDS = ["final", "preview"] as const;
export type DownloadKind = (typeof DOWNLOAD_KINDS)[number];

type WithStatus = Pick<CloudRenderJob, "status">;

export const isJobDone = ({ status }: WithStatus): boolean =>
  status === "succeeded" || status === "completed";

export const isJobLive = (job: WithStatus): boolean =>
  !isJobDone(job) && !["failed", "cancelled", "expired"].includes(job.status);

export const jobErrorText = ({ error }: CloudRenderJob): string | undefined =>
  (typeof error === "string" ? error : error?.message) || undefined;
