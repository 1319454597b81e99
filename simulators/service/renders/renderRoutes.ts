/*
 * Answers the HTTP requests around cloud renders and leaves the jobs themselves to the shared
 * renders state. Requests that name a job resolve it through one lookup, which searches just the
 * caller's own jobs, so somebody else's job id answers like an unknown one. The handlers then
 * change that job object in place, and most answer with a record copied from it. Links and upload
 * addresses come from the shared storage.
 */
import type { FastifyRequest } from "fastify";
import { z } from "zod";
import { type CloudRenderJob, DOWNLOAD_KINDS } from "#contract/service/renders.ts";
import { parse, Refusal } from "../refusal.ts";
import type { Servers } from "../server.ts";
import { orderSchema, type RenderJob } from "./renderJobs.ts";

const LISTED_JOBS = 50;
const MAX_TICKETS = 5;

const kindSchema = z.strictObject({ kind: z.enum(DOWNLOAD_KINDS) });

/** Exports that are rendered here: created, uploaded to, submitted, watched and downloaded. */
export function renderRoutes({ api, state }: Servers): void {
  const { renders, storage } = state;

  api.get("/v1/cloud-renders", (request) => {
    const account = state.activeCaller(request);
    const settings = { cloud_rendering_enabled: account.cloud_rendering_enabled };
    return { jobs: renders.of(account).slice(0, LISTED_JOBS).map(recordOf), settings };
  });
  api.post("/v1/cloud-renders", (request) => {
    // The idempotency key is required here: without the header, parsing fails before a job is
    // made.
    const key = parse(z.string(), request.headers["idempotency-key"]);
    const job = renders.create(state.activeCaller(request), key, parse(orderSchema, request.body));
    // One address for each upload session of the job. A job without sessions gives an empty list,
    // and its record then says source_reused.
    const uploads = [...job.sessions].map(([input_id, session]) => ({
      input_id,
      session_uri: storage.addressOf(session),
    }));
    return { job: recordOf(job), uploads };
  });
  api.get("/v1/cloud-renders/:jobId", (request) => ({ job: recordOf(jobOf(request)) }));
  api.post("/v1/cloud-renders/:jobId/submit", async (request) => {
    const job = jobOf(request);
    await renders.submit(job);
    return { job: recordOf(job) };
  });
  api.post("/v1/cloud-renders/:jobId/cancel", (request) => {
    const job = jobOf(request);
    renders.cancel(job);
    return { job: recordOf(job) };
  });
  api.post("/v1/cloud-renders/:jobId/download-url", (request) => {
    const { files, tickets } = jobOf(request);
    const { kind } = parse(kindSchema, request.body);
    const file = files[kind];
    if (!file) throw new Refusal(409, "conflict", "The job has no such file.");
    // Tickets hold one kind for each link given, so the limit counts per kind: after five links
    // for one kind the sixth is refused, while another kind still has its own five.
    if (tickets.filter((given) => given === kind).length >= MAX_TICKETS)
      throw new Refusal(429, "download_limit", "This file was asked for too often.");
    // Counted only once both checks have passed, so a refused request uses up nothing.
    tickets.push(kind);
    return { url: storage.link(file), bytes: file.size, sha256: file.checksum_sha256 };
  });
  api.post("/v1/cloud-renders/:jobId/ack-download", (request, reply) => {
    // The job is looked up before the body is parsed, so an unknown job answers 404 whatever the
    // body holds.
    jobOf(request).acknowledged.push(parse(kindSchema, request.body).kind);
    return reply.status(204).send();
  });

  function jobOf(request: FastifyRequest): RenderJob {
    const { jobId } = request.params as { jobId: string };
    const job = renders.of(state.activeCaller(request)).find(({ id }) => id === jobId);
    if (!job) throw new Refusal(404, "not_found", "There is no such job.");
    return job;
  }
}

/**
 * Fields are picked by name, which keeps the job's files, tickets and sessions out of the answer.
 */
function recordOf(job: RenderJob): CloudRenderJob {
  const { id, status, progress, error, result, sync_to_cloud, created_at, completed_at, source_expires_at } =
    job;
  return {
    id,
    status,
    progress,
    error,
    result,
    sync_to_cloud,
    created_at,
    completed_at,
    source_expires_at,
    clip_id: job.order.clip_id,
    queue: "priority",
    source_reused: job.sessions.size === 0,
  };
}
