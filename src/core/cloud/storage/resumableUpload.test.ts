/*
 * Runs uploads of a real temporary file against a scripted storage, and checks which offsets are
 * sent, how long the retries wait and which checksum or error comes out. The helper starts the
 * upload at once and returns its promise beside lists that the scripted put and sleep fill
 * meanwhile, so a test awaits the promise before it reads them. Chunk rounding and the session
 * address check are tested on their own at the end.
 */
import { randomBytes } from "node:crypto";
import { truncateSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { sha256Of } from "#core/common/index.ts";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { checksumOfFile } from "./checksums.ts";
import type { StorageAnswer } from "./putToStorage.ts";
import { normalizeChunkSize, ResumableUpload } from "./resumableUpload.ts";
import { sessionAddressCheck } from "./sessionAddress.ts";

const CHUNK = 262_144;
/**
 * Two whole chunks and a last one of 1000 bytes, so the short final chunk is covered too.
 */
const SIZE = 2 * CHUNK + 1000;
/**
 * The range names the last byte held, counted from zero: 100 bytes held are written as 0-99.
 */
const holds = (bytes: number): StorageAnswer => ({ status: 308, range: `bytes=0-${bytes - 1}` });
const empty = { status: 308 };
const complete = { status: 200 };

/** Storage gives the answers in turn, and the last one from then on. */
function upload(answers: (StorageAnswer | Error | ((path: string) => StorageAnswer))[], size = SIZE) {
  // The file is SIZE bytes long whatever size is claimed, which lets a test open a session for the
  // wrong length.
  const content = randomBytes(SIZE);
  const filePath = join(temporaryFolder(onTestFinished), "clip.mp4");
  writeFileSync(filePath, content);
  const starts: (number | "query")[] = [];
  const waits: number[] = [];
  const control = new AbortController();
  const run = new ResumableUpload({
    sessionUri: "https://storage.example/secret",
    filePath,
    size,
    contentType: "video/mp4",
    chunkSize: CHUNK,
    sleep: async (milliseconds) => void waits.push(milliseconds),
    async put(_, { headers, body }) {
      const start = Number(/bytes (\d+)-/.exec(headers["Content-Range"]!)?.[1]);
      // Compared before the answer is given, because the upload reuses the body's memory
      // afterwards.
      if (body) expect(content.subarray(start, start + body.length).equals(body)).toBe(true);
      // The requests made so far pick the answer, so the first one always goes to the status
      // query.
      const answer = answers[Math.min(starts.length, answers.length - 1)]!;
      starts.push(body ? start : "query");
      if (answer instanceof Error) throw answer;
      return typeof answer === "function" ? answer(filePath) : answer;
    },
  }).run(control.signal);
  return {
    run,
    starts,
    waits,
    control,
    filePath,
    sha256: sha256Of(content),
  };
}

// In the case of lost bytes, the query reports 262144, the chunk sent from there is answered with
// 10, and the next goes from 10. Its answer of 262144 accepts only part of it, so the last one
// starts there. A 200 then ends the upload, and what was not yet hashed is read from the file.
test.each([
  ["from the start", [empty, holds(CHUNK), holds(2 * CHUNK), complete], [0, CHUNK, 2 * CHUNK]],
  ["from where storage stopped", [holds(CHUNK + 1000), complete], [CHUNK + 1000]],
  ["not at all when storage has it", [complete], []],
  ["again from inside a chunk", [empty, holds(100), complete], [0, 100]],
  ["again after storage lost bytes", [holds(CHUNK), holds(10), holds(CHUNK), complete], [CHUNK, 10, CHUNK]],
  ["through passing failures", [empty, { status: 503 }, new Error("reset"), complete], [0, 0, 0]],
])("a file goes %s, and the checksum is the file's", async (_, answers, chunks) => {
  const { run, starts, sha256, filePath } = upload(answers);
  expect(await run).toEqual({ checksumSha256: sha256, bytes: SIZE });
  expect(starts).toEqual(["query", ...chunks]);
  expect(await checksumOfFile(filePath)).toEqual({ sha256, bytes: SIZE });
});

const unresolved = Object.assign(new Error("no such host"), { code: "ENOTFOUND" });
const refused = new AggregateError([new Error("refused by A"), new Error("refused by B")]);
/**
 * Cuts the file during the status query, after its size was checked on opening. The chunk at
 * 262144 then finds 5 bytes and the end of the file.
 */
const shrink = (path: string) => {
  truncateSync(path, CHUNK + 5);
  return holds(CHUNK);
};

// Five tries leave four waits, and an unresolved name gets two tries and so one wait. The 308
// without a range waits for nothing, since it is an answer and not a failed request.
test.each([
  [{ status: 410 }, "session_expired", "The upload session is no longer valid (chunk 0-262143).", []],
  [{ status: 302 }, "rejected", "Storage refused the upload with 302 (chunk 0-262143).", []],
  [holds(CHUNK + 1), "rejected", "Storage acknowledged more bytes than were sent.", []],
  [{ status: 429 }, "transient", `Storage answered 429 (bytes 0-262143/${SIZE}).`, [500, 1000, 2000, 4000]],
  [unresolved, "transient", "Storage could not be reached: no such host", [500]],
  [refused, "transient", "Storage could not be reached: refused by A", [500, 1000, 2000, 4000]],
  [empty, "session_expired", "Storage keeps none of the bytes it is sent.", []],
  [shrink, "size_mismatch", "The clip file ended before the expected size.", []],
])("the answer %o fails as %s", async (answer, kind, message, expectedWaits) => {
  const { run, waits } = upload([answer === shrink ? shrink : empty, answer]);
  await expect(run).rejects.toMatchObject({ kind, message });
  expect(waits).toEqual(expectedWaits);
});

// The answers alternate between one chunk held and nothing. Regaining the first chunk is no new
// progress, so the losses add up and the fifth ends the upload.
test("storage that keeps losing what it took does not hold the upload for ever", async () => {
  const { run } = upload(Array.from({ length: 40 }, (_, turn) => (turn % 2 ? holds(CHUNK) : empty)));
  await expect(run).rejects.toMatchObject({ kind: "session_expired" });
});

test("nothing is sent of a file of another size, or after a pause", async () => {
  const wrong = upload([empty], SIZE + 1);
  await expect(wrong.run).rejects.toMatchObject({ kind: "size_mismatch" });
  // The query claims one byte more than the file has, and hashing up to that offset runs into the
  // end of the file.
  const longer = upload([holds(SIZE + 1)]);
  await expect(longer.run).rejects.toThrow("The clip file ended before the expected size.");
  const paused = upload([empty]);
  // The run is still opening the file here, so the abort comes before the first request.
  paused.control.abort();
  await expect(paused.run).rejects.toMatchObject({ kind: "aborted", message: "The upload was paused." });
  expect([...wrong.starts, ...paused.starts]).toEqual([]);
});

test("chunks are whole multiples of 256 KiB", () => {
  expect([undefined, 1_000_000, 0, 10_485_761].map(normalizeChunkSize)).toEqual([
    8_388_608, 786_432, 262_144, 10_485_760,
  ]);
});

// The lookalikes have the expected name only as the beginning of a longer host, or before an @,
// where it is user info and the host is example.com. Plain http passes only for the given
// development origin, port included.
test.each([
  ["https://storage.velmora.app/u/1", undefined, true],
  ["http://storage.velmora.app/u/1", undefined, false],
  ["https://storage.velmora.app.example.com/u/1", undefined, false],
  ["https://storage.velmora.app@example.com/u/1", undefined, false],
  ["http://localhost:8080/u/1", undefined, false],
  ["http://localhost:8080/u/1", "http://localhost:8080", true],
  ["http://localhost:8081/u/1", "http://localhost:8080", false],
  ["nowhere", undefined, false],
])("the session address %s (development service: %s) passes: %s", (address, origin, passes) => {
  const check = expect(() => sessionAddressCheck(origin)(address));
  (passes ? check.not : check).toThrow("The upload destination is invalid.");
});
