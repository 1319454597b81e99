import { z } from "zod";
import type { ObjectKind } from "#contract/service/clips.ts";
import { type CallOptions, checkAnswer, DesktopApiError, toDesktopApiError } from "#core/account/index.ts";
import { parseTime } from "#core/common/index.ts";
import type { UploadSource } from "../../sources/uploadSource.ts";
import { checksumOfFile } from "../../storage/checksums.ts";
import { ResumableUpload, type UploadProgress } from "../../storage/resumableUpload.ts";
import { refusal, throwIfAborted, UploadError } from "../../storage/uploadError.ts";
import type { Collaborators } from "../collaborators.ts";
import { isRunning, type StoredUpload } from "../entry.ts";
import { UPLOAD_SPOILT } from "../entryPatches.ts";
import { versionOf } from "./cloudRecord.ts";
import { sendKeyed } from "./keys.ts";

/** A session that ends sooner is not worth resuming. */
const SESSION_MARGIN_MS = 60_000;
/** The service reads the whole file once more. */
const CHECK_DEADLINE_MS = 120_000;

const sessionSchema = z.object({
  upload_id: z.string().min(1),
  session_uri: z.string(),
  expires_at: z.string(),
  chunk_size_hint: z.int().min(1).nullable().catch(null),
});

export type TransferTools = Pick<
  Collaborators,
  "api" | "journal" | "checkSessionAddress" | "clock" | "sleep" | "logger"
>;
type ObjectFacts = Pick<StoredUpload, "object_kind" | "size" | "content_type"> & { checksum_sha256: string };

/** Brings one file into the cloud as one of a clip's objects, verified by the service; answers its SHA-256. */
export async function transfer(
  use: TransferTools,
  clipId: string,
  object_kind: ObjectKind,
  { path, size, content_type }: UploadSource,
  signal: AbortSignal,
): Promise<string> {
  const { api, journal, sleep, clock, logger } = use;
  const stored = { size, content_type, checksum_sha256: (await checksumOfFile(path, signal)).sha256 };
  const { sessionUri, upload_id, chunk_size } = await sessionFor(use, clipId, { object_kind, ...stored });
  const file = { filePath: path, size, contentType: content_type, chunkSize: chunk_size };
  const isVideo = object_kind === "source" || object_kind === "export";
  const report = ({ bytesSent, bytesTotal }: UploadProgress) =>
    void journal.update(clipId, { bytes_sent: bytesSent, bytes_total: bytesTotal }).catch(() => {});
  try {
    const upload = new ResumableUpload({ sessionUri, ...file, sleep, clock, logger });
    const sent = await upload.run(signal, isVideo ? report : undefined);
    if (sent.checksumSha256 !== stored.checksum_sha256)
      throw refusal("The clip changed during upload. Retry with the finished export.");
    throwIfAborted(signal);
    if (isRunning(journal.of(clipId))) await journal.update(clipId, { state: "verifying" });
    const answer = await api
      .call((client) =>
        client.finalizeClipUpload(clipId, upload_id, stored, { timeoutMs: CHECK_DEADLINE_MS }),
      )
      .catch(chargeTimeout);
    // If the upload was stopped meanwhile, its new state has been written already.
    const state = isRunning(journal.of(clipId)) ? "uploading" : undefined;
    await journal.update(clipId, { upload: null, cloud: versionOf(answer), state });
    return stored.checksum_sha256;
  } catch (error) {
    if (spoilsSession(error)) await journal.update(clipId, UPLOAD_SPOILT);
    throw error;
  }
}

/** Counts a check that took too long as a failed try. Otherwise the file would be sent again for ever. */
function chargeTimeout(thrown: unknown): never {
  const error = toDesktopApiError(thrown);
  const isLate = error.code === "timeout" || error.status === 504 || error.status === 408;
  throw isLate ? new DesktopApiError({ ...error, message: error.message, verdict: "again" }) : thrown;
}

/** Resuming such a session would only meet the same refusal again. */
function spoilsSession(error: unknown): boolean {
  if (error instanceof UploadError) return error.kind === "session_expired" || error.kind === "rejected";
  return error instanceof DesktopApiError && error.status > 401 && !error.isPassing;
}

async function sessionFor(use: TransferTools, clipId: string, object: ObjectFacts) {
  const { api, journal, checkSessionAddress, clock, logger } = use;
  const stored = journal.of(clipId).upload;
  const resumable = stored && fits(stored, object, clock.now()) && (await journal.sessionUri(stored));
  if (resumable) return { ...stored, sessionUri: resumable };

  const { checksum_sha256, ...body } = object;
  const kind = object.object_kind;
  const profile = kind === "export" ? ({ export_profile: "desktop_custom" } as const) : {};
  const open = async (key: CallOptions) =>
    checkAnswer(
      sessionSchema,
      await api.call((client) => client.createClipUpload(clipId, { ...body, ...profile }, key)),
    );
  const { upload_id, session_uri, expires_at, chunk_size_hint } = await sendKeyed(
    journal.of(clipId),
    `upload:${clipId}:${kind}:${checksum_sha256}`,
    open,
  );
  checkSessionAddress(session_uri);
  const upload = { ...object, upload_id, expires_at, chunk_size: chunk_size_hint };
  await journal.rememberUpload(clipId, upload, session_uri);
  logger.info("upload_session_created", { clip_id: clipId, kind, upload_id });
  return { ...upload, sessionUri: session_uri };
}

const fits = (stored: StoredUpload, object: ObjectFacts, now: number) =>
  stored.object_kind === object.object_kind &&
  stored.size === object.size &&
  (stored.checksum_sha256 ?? object.checksum_sha256) === object.checksum_sha256 &&
  (parseTime(stored.expires_at) ?? 0) > now + SESSION_MARGIN_MS;
