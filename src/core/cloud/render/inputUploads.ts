import type { InputUploads } from "#contract/service/renders.ts";
import type { Sleep } from "#core/common/index.ts";
import type { CloudRenderInput } from "../project/inputs.ts";
import { ResumableUpload } from "../storage/resumableUpload.ts";
import type { SessionAddressCheck } from "../storage/sessionAddress.ts";
import { refusal, UploadError } from "../storage/uploadError.ts";

const UPLOAD_CONCURRENCY = 8;

interface Options {
  checkSessionAddress: SessionAddressCheck;
  sleep?: Sleep;
  signal: AbortSignal;
  /** Fails once no more files may leave this computer. */
  assertMayGoOn(): void;
  /** The share of all bytes that storage has confirmed. */
  onProgress(ratio: number): void;
}

/** Sends a job's recordings, each from where storage stopped. The first failure stops them all. */
export async function uploadInputs(
  inputs: readonly CloudRenderInput[],
  uploads: InputUploads,
  { checkSessionAddress, assertMayGoOn, sleep, onProgress, ...options }: Options,
): Promise<void> {
  const failure = new AbortController();
  const total = inputs.reduce((sum, { bytes }) => sum + bytes, 0);
  const signal = AbortSignal.any([options.signal, failure.signal]);
  const waiting = [...inputs];
  let confirmed = 0;

  async function upload({ id, localPath, bytes, sha256, content_type }: CloudRenderInput): Promise<void> {
    assertMayGoOn();
    const sessionUri = uploads.find(({ input_id }) => input_id === id)?.session_uri;
    if (!sessionUri) throw refusal("The cloud did not return an upload session for this source.");
    checkSessionAddress(sessionUri);
    const file = { filePath: localPath, size: bytes, contentType: content_type };
    let counted = 0;
    const sent = await new ResumableUpload({ sessionUri, sleep, ...file }).run(signal, ({ bytesSent }) => {
      confirmed += bytesSent - counted;
      counted = bytesSent;
      onProgress(confirmed / total);
    });
    if (sent.checksumSha256 !== sha256)
      throw new UploadError(
        "size_mismatch",
        "A recording source changed while uploading. The cloud render was stopped.",
      );
  }

  async function work(): Promise<void> {
    while (!signal.aborted && waiting.length > 0)
      await upload(waiting.shift()!).catch((error) => failure.abort(error));
  }

  await Promise.all(Array.from({ length: UPLOAD_CONCURRENCY }, work));
  signal.throwIfAborted();
}
