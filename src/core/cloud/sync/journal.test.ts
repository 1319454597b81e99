import { mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { sha256Of } from "#core/common/index.ts";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { safeStorageSecretBox } from "../storage/secretBox.ts";
import { CloudSyncJournal, holdBackJournals, JournalWriteError } from "./journal.ts";

const storedJournal = (path: string) => JSON.parse(readFileSync(path, "utf8")).clips;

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

test("what the journals of a backup still owe waits for the trader, whichever account they belong to", async () => {
  const { directory, open, path } = journals();
  const before = open();
  const post = { post: { video: null, attempts: 0 }, source: "raw" } as const;
  await before.update("waiting", { ...post, state: "queued" });
  await before.update("running", { state: "uploading" });
  await before.update("unposted", { ...post, state: "synced" });
  await before.update("exported", { state: "synced", awaited_export: "1" });
  await before.update("leaving", { state: "deletion_pending", deletion: { attempts: 0 } });
  const signIn = (accountId: string, last: string) =>
    new CloudSyncJournal({
      ...{ directory, accountId },
      before: { accountId: last, closed: Promise.resolve() },
    }).load();
  await signIn("bob", "ada");
  await holdBackJournals(directory);
  await signIn("ada", "bob");
  expect(storedJournal(path)).toMatchObject({
    waiting: {
      state: "paused",
      post_when_synced: false,
      error: { message: expect.stringContaining("from a backup") },
    },
    running: { state: "paused", error: null },
    unposted: { state: "synced", post_when_synced: false, error: { verdict: "trader" } },
    exported: { state: "synced", awaited_export: null },
    leaving: { state: "deletion_pending" },
  });
});

test("a backup that is copied over the journal while it is in use brings no wish back", async () => {
  const { open, path } = journals();
  const journal = open();
  await journal.update("a", { state: "queued", post: { video: null, attempts: 0 } });
  const backup = readFileSync(path);
  await journal.update("a", { state: "synced", post: null });
  writeFileSync(path, backup);
  await journal.close();
  expect(storedJournal(path)).toMatchObject({ a: { state: "synced", post_when_synced: false } });
});

test("a journal that is copied to a new computer, on which Velmora has begun to run, stays there", async () => {
  const { open, path } = journals();
  const before = open();
  await before.update("a", { state: "synced" });
  const copied = readFileSync(path);
  rmSync(path);
  const journal = open();
  await journal.load();
  writeFileSync(path, copied);
  await journal.close();
  expect(storedJournal(path)).toMatchObject({ a: { state: "synced" } });
});

/** What every journal of version 1 has. Whatever was added must be read from a file that lacks it. */
const entry = {
  ...{ clip_id: "a", state: "synced", blocked_reason: null, error: null, attempts: 0 },
  ...{ bytes_sent: 0, bytes_total: 0, media_tracks_included: false, cloud_created: false, upload: null },
  ...{ source_checksum: null, source_uploaded: false, thumbnail_uploaded: false, synced_fingerprint: null },
  ...{ synced_at: null, queued_at: null, updated_at: "2026-01-02T10:00:00.000Z" },
};

test("a journal that lacks all that was added is taken over, and a change that comes before the load joins it", async () => {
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
  const message =
    "This export includes your camera track, and cloud sync consent covers the chart only. Upload the raw footage, or turn on media tracks under Settings → Account → Cloud sync.";
  const filmed = { ...refused, error: { ...refused.error, message } };
  const clips = { a: entry, wished, refused, given_up, account_full, filmed };
  writeFileSync(path, JSON.stringify({ version: 1, clips }));
  const journal = open();
  await Promise.all([journal.update("b", { state: "queued" }), journal.update("a", { attempts: 2 })]);
  expect(storedJournal(path)).toMatchObject({
    a: { state: "synced", attempts: 2, posted: false, post_when_synced: false },
    b: { state: "queued" },
    wished: { post_when_synced: true },
    refused: { post_when_synced: false },
    // Each start gives it one more try, which nobody asked to be posted.
    given_up: { state: "error", attempts: 6, error: { verdict: "again" }, post_when_synced: false },
    account_full: { state: "error", attempts: 6 },
    filmed: { error: { remedy: "camera consent" } },
  });
});

test("what a journal tells of a clip is written as it was, and of every other clip as much", async () => {
  const { open, path } = journals();
  const known = {
    ...entry,
    ...{ cloud_created: true, cloud_updated_at: "1", synced_at: "2", synced_fingerprint: "3" },
    ...{ source: "export", source_uploaded: true, source_checksum: "4", uploaded_kind: "export" },
    ...{
      uploaded_export_revision: "5",
      uploaded_trades: null,
      project_fingerprint: "6",
      project_revision: 7,
      project_snapshot: null,
    },
    ...{ project_source_fingerprint: "8", project_source_sha256: "9", project_camera_sha256: "10" },
    ...{ posted: true, posted_video: "5", posted_origin: null, public_id: "11", public_url: "12" },
    ...{ republish_owed: true, republish_attempts: 1, thumbnail_attempts: 2, metadata_attempts: 3 },
    ...{ post_when_synced: true, post_video: "13", post_attempts: 4, post_seen_at: "14", post_asked: "15" },
    ...{ awaited_export: "16", unpost_owed: true, unasked: true, deletion_attempts: null },
    ...{ metadata_uploaded: true, needs_fresh_keys: true, thumbnail_is_of_video: true },
  };
  writeFileSync(path, JSON.stringify({ version: 1, clips: { a: known } }));
  await open().update("b", {});
  const { a, b } = storedJournal(path);
  expect([a, Object.keys(b).sort()]).toEqual([known, Object.keys(known).sort()]);
});

test("each account finds its own journal again, also one that was put aside for it", async () => {
  const { directory, path } = journals();
  const open = (accountId: string | null, before = accountId) =>
    new CloudSyncJournal({ directory, accountId, before: { accountId: before, closed: Promise.resolve() } });
  const folder = join(directory, "cloud-sync", sha256Of("ada"));
  mkdirSync(folder, { recursive: true });
  const clips = { a: { ...entry, attempts: 2 } };
  writeFileSync(join(folder, "cloud-sync-journal.json"), JSON.stringify({ version: 1, clips }));
  const clipsOf = async (journal: CloudSyncJournal) => {
    await journal.load();
    return journal.all().map(({ clip_id, attempts }) => `${clip_id} ${attempts}`);
  };
  expect(await clipsOf(open("ada"))).toEqual(["a 2"]);
  // The file does not name its owner yet, as nothing has been written since.
  const bob = open("bob", "ada");
  expect(await clipsOf(bob)).toEqual([]);
  await bob.update("b", {});
  // Somebody signed in just before the application was killed.
  expect(await clipsOf(open("ada", "ada"))).toEqual(["a 2"]);
  expect(await clipsOf(open("bob"))).toEqual(["b 0"]);
  expect(storedJournal(path)).toHaveProperty("b");
  // The file that tells who was signed in last may be lost.
  await open(null).update("b", { state: "blocked" });
  expect(await clipsOf(open("ada", null))).toEqual(["a 2"]);
});

test("a journal that cannot be put aside for the next account is neither lost nor taken for theirs", async () => {
  const { directory, path } = journals();
  const open = (accountId: string, before = accountId) =>
    new CloudSyncJournal({ directory, accountId, before: { accountId: before, closed: Promise.resolve() } });
  await open("ada").update("a", { state: "paused" });
  writeFileSync(join(directory, "cloud-sync"), "");
  const bob = open("bob", "ada");
  await expect(bob.update("b", {})).rejects.toThrow(JournalWriteError);
  expect(storedJournal(path)).toHaveProperty("a");
  rmSync(join(directory, "cloud-sync"));
  await bob.update("c", {});
  expect(Object.keys(storedJournal(path))).toEqual(["b", "c"]);
  const ada = open("ada", "bob");
  await ada.load();
  expect(ada.all()).toMatchObject([{ clip_id: "a", state: "paused" }]);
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
  const stored = JSON.stringify({
    version: 1,
    clips: { a: entry, later: { ...entry, state: "teleporting" } },
  });
  writeFileSync(path, stored);
  await open().load();
  expect(readFileSync(path, "utf8")).toBe(stored);
  await open().update("b", {});
  expect(storedJournal(path)).toMatchObject({ a: { state: "synced" }, b: {} });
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

test("in a large journal a change costs only itself, is there after a kill, and gives way to a file that replaces the whole", async () => {
  const { open, path } = journals();
  const first = open();
  const ids = Array.from({ length: 500 }, (_, index) => `clip-${index}`);
  await Promise.all(ids.map((id) => first.update(id, { state: "synced" })));
  const whole = readFileSync(path, "utf8");
  await first.update("clip-7", { state: "paused" });
  await first.remove("clip-8");
  expect(readFileSync(path, "utf8")).toBe(whole);
  expect(statSync(`${path}.changes`).size).toBeLessThan(5000);

  const afterKill = open();
  await afterKill.load();
  const statesIn = (journal: CloudSyncJournal) =>
    ["clip-7", "clip-8", "clip-9"].map((id) => journal.get(id)?.state);
  expect(statesIn(afterKill)).toEqual(["paused", undefined, "synced"]);
  await afterKill.update("clip-9", { state: "error" });
  await afterKill.close();
  expect(storedJournal(path)["clip-9"].state).toBe("error");

  const next = open();
  await next.load();
  const atStart = readFileSync(path, "utf8");
  await next.update("clip-7", { state: "queued" });
  expect(readFileSync(path, "utf8")).toBe(atStart);
  const { writing: _, ...unnamed } = JSON.parse(readFileSync(path, "utf8"));
  writeFileSync(path, JSON.stringify(unnamed));
  const last = open();
  await last.load();
  expect(last.get("clip-7")?.state).toBe("paused");
});

test("a journal of many clips is read and written with pauses, stays JSON, and one that is cut off counts as damaged", async () => {
  const { directory, open, path } = journals();
  const many = open();
  const ids = Array.from({ length: 3000 }, (_, index) => `clip "${index}"`);
  await Promise.all(ids.map((id) => many.update(id, { state: "synced" })));
  expect(Object.keys(storedJournal(path))).toEqual(ids);
  let turns = 0;
  const counting = setInterval(() => turns++);
  const next = open();
  await next.load();
  clearInterval(counting);
  expect([next.all().length, next.of(ids[2999]!).state]).toEqual([3000, "synced"]);
  expect(turns).toBeGreaterThan(10);

  writeFileSync(path, readFileSync(path).subarray(0, -10));
  const damaged = open();
  await damaged.load();
  expect(damaged.all()).toEqual([]);
  expect(readdirSync(directory)).toContainEqual(expect.stringContaining(".corrupt-"));
});
