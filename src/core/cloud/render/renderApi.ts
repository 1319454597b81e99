import { z } from "zod";
import {
  type CreateRenderRequest,
  cloudRenderJobSchema,
  type DownloadKind,
  inputUploadsSchema,
} from "#contract/service/renders.ts";
import { type CallOptions, checkAnswer, usableOf } from "#core/account/index.ts";
import type { CloudAccount } from "../cloudAccount.ts";
import { describeInput } from "../project/inputs.ts";
import type { CloudRenderJobEntry } from "./savedRequests.ts";
import { judged } from "./verdicts.ts";

const QUICK: CallOptions = { totalTimeoutMs: 30_000 };
/** The service opens, or checks, one upload for each of up to 500 files. */
const PATIENT: CallOptions = { timeoutMs: 120_000, totalTimeoutMs: 120_000 };

const listSchema = z.object({
  jobs: z.array(z.unknown()).transform((jobs) => usableOf(cloudRenderJobSchema, jobs)),
  settings: z.object({ cloud_rendering_enabled: z.boolean() }).optional().catch(undefined),
});
const jobSchema = z.object({ job: cloudRenderJobSchema });
/** A job that reuses recordings needs no uploads, and its answer may name none. */
const createdSchema = jobSchema.extend({
  uploads: inputUploadsSchema.nullish().transform((list) => list ?? []),
});

const orderOf = (entry: CloudRenderJobEntry): CreateRenderRequest => ({
  clip_id: entry.clip.id,
  recipe_version: 1,
  recipe: entry.drawnLayout ? { ...entry.recipe, layout: entry.drawnLayout } : entry.recipe,
  inputs: entry.inputs.map(describeInput),
  sync_to_cloud: entry.syncToCloud,
  source_job_id: entry.sourceJobId,
  source_clip_id: entry.sourceClipId,
  library_metadata: entry.libraryMetadata,
});

export type RenderApi = ReturnType<typeof renderApi>;

/** The service's routes for render jobs. */
export function renderApi(api: CloudAccount["api"]) {
  const request = <T>(schema: z.ZodType<T>, path: string, body: object | undefined, options: CallOptions) =>
    api.call(async (client) =>
      checkAnswer(
        schema,
        await client.cloudRenderRequest(body ? "POST" : "GET", `/v1/cloud-renders${path}`, body, options),
      ),
    );
  const unread = z.unknown();
  return {
    list: () => request(listSchema, "", undefined, QUICK),
    /** Asked again for the same request, the service answers the same job and sessions. */
    create: (entry: CloudRenderJobEntry, signal?: AbortSignal) =>
      request(createdSchema, "", orderOf(entry), {
        ...PATIENT,
        idempotencyKey: entry.requestId,
        signal,
      }).catch((error) => {
        throw judged(error, "creation");
      }),
    submit: (jobId: string, signal: AbortSignal) =>
      request(unread, `/${jobId}/submit`, {}, { ...PATIENT, signal }),
    read: (jobId: string, signal?: AbortSignal) =>
      request(jobSchema, `/${jobId}`, undefined, { ...QUICK, signal }).then(({ job }) => job),
    cancel: (jobId: string) => request(unread, `/${jobId}/cancel`, {}, QUICK),
    ticket: (jobId: string, kind: DownloadKind) => request(unread, `/${jobId}/download-url`, { kind }, QUICK),
    acknowledge: (jobId: string, kind: DownloadKind) =>
      request(unread, `/${jobId}/ack-download`, { kind }, QUICK),
  };
}
