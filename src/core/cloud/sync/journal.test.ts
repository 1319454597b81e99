import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { safeStorageSecretBox } from "../storage/secretBox.ts";
import { CloudSyncJournal, JournalWriteError } from "./journal.ts";
import { changesPathOf } from "./journalFile.ts";
import { storedJournal } from "./testing/storedJournal.ts";

function journals(keychainAvailable = true) {
  const directory = join(temporaryFolder(onTestFinished), "account");
  mkdirSync(directory);
  const secretBox = safeStorageSecretBox({
    isAvailable: () => keychainAvailable,
    encrypt: async (text) => Buffer.from(text).reverse(),
    decrypt: async (data) => data.reverse().toString(),
  });
  const open = () => new CloudSyncJournal({ directory, secretBox });
  return { directory, open, path: open().filePath };
}

test.each([true, false])("a session outlives a restart only sealed (keychain: %s)", async (keychain) => {
  const { open, path } = journals(keychain);
  const address = "https://storage.example/secret";
  const upload = { upload_id: "u", expires_at: "", chunk_size: null, size: 1, content_type: "video/mp4" };
  const first = open();
  await first.update("a", { state: "verifying" });
  await first.rememberUpload("a", { ...upload, object_kind: "source" }, address);
  expect(await first.sessionUri(first.of("a").upload!)).toBe(address);
  expect(JSON.stringify(storedJournal(path))).not.toContain("storage.example");
  const second = open();
  await second.load();
  expect(second.of("a").state).toBe("queued");
  expect(await second.sessionUri(second.of("a").upload!)).toBe(keychain ? address : null);
});

/** As the first version wrote it. Whatever has come since must be read from a file that lacks it. */
const entry = {
  ...{ clip_id: "a", state: "synced", blocked_reason: null, error: null, attempts: 0 },
  ...{ bytes_sent: 0, bytes_total: 0, media_tracks_included: false, cloud_created: false, upload: null },
  ...{ source_checksum: null, source_uploaded: false, thumbnail_uploaded: false, synced_fingerprint: null },
  ...{ synced_at: null, queued_at: null, updated_at: "2026-01-02T10:00:00.000Z" },
};

test("a journal of an earlier version is taken over, and a change that comes before the load joins it", async () => {
  const { open, path } = journals();
  const error = {
    code: "profile_handle_required",
    message: "No.",
    what_still_works: "",
    what_is_blocked: "",
  };
  const refused = {
    ...entry,
    error: { ...error, local_is_safe: true, next_action: "" },
    post_when_synced: true,
  };
  const given_up = {
    ...refused,
    state: "error",
    attempts: 6,
    error: { ...refused.error, code: "network_error" },
  };
  const account_full = { ...given_up, error: { ...refused.error, code: "forbidden" } };
  const wished = { ...entry, post_when_synced: true };
  const clips = { a: entry, wished, refused, given_up, account_full };
  writeFileSync(path, JSON.stringify({ version: 1, clips }));
  const journal = open();
  await Promise.all([journal.update("b", { state: "queued" }), journal.update("a", { attempts: 2 })]);
  expect(storedJournal(path)).toMatchObject({
    a: { state: "synced", attempts: 2, posted: false, post_wish: null },
    b: { state: "queued" },
    wished: { post_wish: { public: true } },
    refused: { post_wish: null },
    given_up: { state: "error", attempts: 0, post_wish: { public: true } },
    account_full: { state: "error", attempts: 0 },
  });
  // As that version would go on with it.
  expect(storedJournal(path)).toMatchObject({
    a: { post_when_synced: false },
    wished: { post_when_synced: true },
  });
});

test("a power cut costs at most the change that was being written, wherever it strikes", async () => {
  const { directory, open, path } = journals();
  const first = open();
  for (const attempts of [1, 2, 3]) await first.update("a", { attempts });
  await first.update("b", {});
  await first.remove("b");
  const changes = join(directory, readdirSync(directory).find((name) => name.endsWith(".jsonl"))!);
  const whole = readFileSync(changes);
  const seen = new Set<string>();
  for (let bytes = whole.length; bytes >= 0; bytes -= 7) {
    writeFileSync(changes, whole.subarray(0, bytes));
    const journal = open();
    await journal.load();
    seen.add(`${journal.of("a").attempts} ${journal.get("b") !== undefined}`);
  }
  expect([...seen]).toEqual(["3 false", "3 true", "2 false", "1 false"]);
  const journal = open();
  await journal.update("c", {});
  await journal.update("a", { attempts: 9 });
  const last = open();
  await last.load();
  expect([last.of("a").attempts, last.get("c") !== undefined]).toEqual([9, true]);
  // For an earlier version, which would read this file alone.
  await last.close();
  expect(JSON.parse(readFileSync(path, "utf8")).clips).toMatchObject({ a: { attempts: 9 }, c: {} });
});

test("a change costs its own size, and what has piled up is written together now and then", async () => {
  const { directory, open } = journals();
  const journal = open();
  const bytes = () =>
    readdirSync(directory).reduce((sum, name) => sum + statSync(join(directory, name)).size, 0);
  const snapshot = rawClip({ id: "a", failureReason: "x".repeat(400_000) });
  await journal.update("a", { project_snapshot: snapshot });
  const before = bytes();
  for (let attempts = 0; attempts < 20; attempts++) await journal.update("a", { attempts });
  expect(bytes() - before).toBeLessThan(20 * 200);
  for (let more = 0; more < 14; more++)
    await journal.update("a", { project_snapshot: { ...snapshot, symbol: `${more}` } });
  await open().load();
  expect(bytes()).toBeLessThan(8 * 400_000);
});

test.each<[string, (path: string) => void]>([
  ["of another version", (path) => writeFileSync(path, '{"version":2,"clips":{}}')],
  ["that is cut off", (path) => writeFileSync(path, '{"version":1,"cl')],
  ["that cannot be read", (path) => mkdirSync(path)],
])("a file %s is kept aside", async (_, spoil) => {
  const { open, path, directory } = journals();
  spoil(path);
  await open().update("a", {});
  expect(readdirSync(directory).sort()).toEqual([
    "cloud-sync-journal.json",
    expect.stringContaining(".corrupt-"),
  ]);
});

test("an entry that cannot be read costs no other, and stays in the file that is kept aside", async () => {
  const { open, path, directory } = journals();
  const clips = { a: entry, later: { ...entry, state: "teleporting" } };
  const stored = JSON.stringify({ version: 1, changes: "0123abcd", clips });
  writeFileSync(path, stored);
  writeFileSync(changesPathOf(path, "0123abcd"), '["a",{"attempts":2}]\n');
  const first = open();
  expect([await first.takeLoss(), await first.takeLoss()]).toEqual([true, false]);
  await first.close();
  expect(readFileSync(path, "utf8")).toBe(stored);
  const second = open();
  await second.update("b", {});
  expect(storedJournal(path)).toMatchObject({ a: { state: "synced", attempts: 2 }, b: {} });
  const aside = readdirSync(directory).find((name) => name.includes(".corrupt-"))!;
  expect(readFileSync(join(directory, aside), "utf8")).toBe(stored);
});

test("a change that cannot be written stands, is reported, and goes with the next", async () => {
  const { open, path, directory } = journals();
  const journal = open();
  await journal.load();
  rmSync(directory, { recursive: true });
  writeFileSync(directory, "");
  await expect(journal.update("a", { state: "paused" })).rejects.toThrow(JournalWriteError);
  expect(journal.lastError()).toMatch(/^The upload queue could not be saved: /);
  rmSync(directory);
  await journal.update("b", {});
  expect([journal.lastError(), storedJournal(path).a?.state]).toEqual([null, "paused"]);
});

test("how much of a video was sent is told, and written with the next change", async () => {
  const { open, path } = journals();
  const journal = open();
  const told: number[] = [];
  journal.on("view", ({ percent }) => told.push(percent));
  await journal.update("a", { state: "uploading" });
  const before = storedJournal(path);
  journal.noteProgress("a", 1, 4);
  expect([told, storedJournal(path)]).toEqual([[0, 25], before]);
  await journal.update("a", { state: "paused" });
  expect(storedJournal(path).a).toMatchObject({ bytes_sent: 1, bytes_total: 4 });
});
