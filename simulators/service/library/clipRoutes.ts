import type { FastifyRequest } from "fastify";
import type { CloudClipProject, Page, UploadSession } from "#contract/service/clips.ts";
import { type Account, randomId } from "../accounts.ts";
import { parse, Refusal } from "../refusal.ts";
import type { Servers } from "../server.ts";
import type { ServiceState } from "../state.ts";
import { type CloudClip, projectObject, recordOf } from "./clipLibrary.ts";
import {
  createClipSchema,
  downloadSchema,
  finalizeSchema,
  metadataSchema,
  pageSchema,
  projectSchema,
  updateSchema,
  uploadSchema,
} from "./clipSchemas.ts";

/** An account's cloud library. */
export function clipRoutes(servers: Servers): void {
  recordRoutes(servers);
  objectRoutes(servers);
  projectRoutes(servers);
}

function recordRoutes({ api, state }: Servers): void {
  const { clips } = state;

  api.get("/v1/clips", (request) =>
    pageOf(clips.of(state.activeCaller(request)), request, ({ number }) => number, recordOf),
  );
  api.post("/v1/clips", (request) => {
    const account = syncingCaller(state, request);
    const facts = parse(createClipSchema, request.body);
    return state.keys.once(account, request, () => recordOf(clips.add(account, facts)));
  });
  api.get("/v1/clips/:clipId", (request) => recordOf(clipOf(state, request)));
  api.patch("/v1/clips/:clipId", (request) => {
    const clip = clipOf(state, request);
    const { if_updated_at = clip.updated_at, ...facts } = parse(updateSchema, request.body);
    if (if_updated_at !== clip.updated_at) throw new Refusal(409, "conflict", "The clip has changed since.");
    Object.assign(clip.facts, facts);
    clips.touch(clip);
    return recordOf(clip);
  });
  api.delete("/v1/clips/:clipId", (request, reply) => {
    clips.remove(clipOf(state, request));
    return reply.status(204).send();
  });
}

/** The files of a clip: uploaded through sessions of the object store, and downloaded from it. */
function objectRoutes({ api, state }: Servers): void {
  const { clips, storage } = state;

  api.post("/v1/clips/:clipId/uploads", (request): UploadSession => {
    const account = syncingCaller(state, request);
    const clip = clipOf(state, request);
    const { object_kind: kind, size, content_type } = parse(uploadSchema, request.body);
    return state.keys.once(account, request, () => {
      const session = storage.open(size, content_type);
      const upload = { id: randomId("upl"), kind, session, finalized: false };
      clip.uploads.push(upload);
      return {
        upload_id: upload.id,
        session_uri: storage.addressOf(session),
        expires_at: new Date(session.expiresAt).toISOString(),
        chunk_size_hint: storage.chunkSizeHint,
      };
    });
  });
  api.post<{ Params: { uploadId: string } }>(
    "/v1/clips/:clipId/uploads/:uploadId/finalize",
    async (request) => {
      const clip = clipOf(state, request);
      const { size, checksum_sha256 } = parse(finalizeSchema, request.body);
      const upload = clip.uploads.find(({ id }) => id === request.params.uploadId);
      if (!upload) throw new Refusal(404, "not_found", "There is no such upload.");
      if (!upload.finalized) {
        const file = await storage.seal(upload.session);
        if (file?.checksum_sha256 !== checksum_sha256 || file.size !== size) {
          storage.remove(file);
          storage.close(upload.session);
          throw new Refusal(409, "upload_not_finalizable", "Storage does not hold these bytes.");
        }
        upload.finalized = true;
        storage.remove(upload.session);
        clips.store(clip, upload.kind, file);
      }
      return { updated_at: clip.updated_at };
    },
  );
  api.post("/v1/clips/:clipId/download-url", (request) => {
    const file = clipOf(state, request).objects[parse(downloadSchema, request.body).object_kind];
    if (!file) throw new Refusal(404, "not_found", "The clip has no such object.");
    return { url: storage.link(file), size: file.size };
  });
}

/** What a clip's editor and its public page know beyond its record. */
function projectRoutes({ api, state }: Servers): void {
  const { clips } = state;

  api.get("/v1/clips/:clipId/project", (request) => {
    const { project } = clipOf(state, request);
    if (!project) throw new Refusal(404, "not_found", "The clip has no project.");
    return project;
  });
  api.put("/v1/clips/:clipId/project", (request): CloudClipProject => {
    const clip = clipOf(state, request);
    const { recipe, inputs, expected_revision, ...checksums } = parse(projectSchema, request.body);
    if (expected_revision !== (clip.project?.revision ?? 0))
      throw new Refusal(409, "conflict", "The project has another revision.");
    const camera = checksums.camera_checksum_sha256;
    clip.project = {
      clip_id: clip.facts.id,
      recipe_version: 1,
      recipe,
      inputs,
      revision: expected_revision + 1,
      source: projectObject(clip, "editable_source", checksums.source_checksum_sha256),
      camera: camera ? projectObject(clip, "editable_camera", camera) : undefined,
    };
    clips.touch(clip);
    return clip.project;
  });
  api.put("/v1/clips/:clipId/metadata", (request, reply) => {
    const clip = clipOf(state, request);
    clip.metadata = parse(metadataSchema, request.body);
    clips.touch(clip);
    return reply.status(204).send();
  });
}

function syncingCaller(state: ServiceState, request: FastifyRequest): Account {
  const account = state.activeCaller(request);
  if (!account.cloud_sync_enabled) throw new Refusal(403, "forbidden", "Cloud sync is off for this account.");
  return account;
}

/** The caller's own clip that the route names. */
export function clipOf(state: ServiceState, request: FastifyRequest): CloudClip {
  const clip = state.clips.find(state.activeCaller(request), (request.params as { clipId: string }).clipId);
  if (!clip) throw new Refusal(404, "not_found", "There is no such clip.");
  return clip;
}

/** One page of a list in which the clips' numbers fall. It begins below a number, so other clips may come and go. */
export function pageOf<Item>(
  clips: CloudClip[],
  { query }: FastifyRequest,
  numberOf: (clip: CloudClip) => number,
  itemOf: (clip: CloudClip) => Item,
): Page<Item> {
  const { limit, cursor = Number.POSITIVE_INFINITY } = parse(pageSchema, query);
  const rest = clips.filter((clip) => numberOf(clip) < cursor);
  const next_cursor = rest.length > limit ? String(numberOf(rest[limit - 1]!)) : null;
  return { items: rest.slice(0, limit).map(itemOf), next_cursor };
}
