import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "#core/library/testing/clips.ts";
import { safeStorageSecretBox } from "../storage/secretBox.ts";
import { CloudSyncJournal, JournalWriteError } from "./journal.ts";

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
  expect(readFileSync(path, "utf8")).not.toContain("storage.example");
  const second = open();
  await second.load();
  expect(second.of("a").state).toBe("queued");
  expect(await second.sessionUri(second.of("a").upload!)).toBe(keychain ? address : null);
});

test("a change that comes before the load joins what is stored, and an older entry gains its defaults", async () => {
  const { open, path } = journals();
  await open().update("a", { state: "synced", posted: true });
  writeFileSync(path, readFileSync(path, "utf8").replace(/"(posted|source|cloud_updated_at)": \w+,/g, ""));
  const journal = open();
  await Promise.all([journal.update("b", { state: "queued" }), journal.update("a", { attempts: 2 })]);
  const { clips } = JSON.parse(readFileSync(path, "utf8"));
  expect(clips).toMatchObject({ a: { state: "synced", attempts: 2, posted: false }, b: { state: "queued" } });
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
  expect([journal.lastError(), JSON.parse(readFileSync(path, "utf8")).clips.a.state]).toEqual([
    null,
    "paused",
  ]);
});

test("how much of a video was sent is told, and written with the next change", async () => {
  const { open, path } = journals();
  const journal = open();
  const told: number[] = [];
  journal.on("view", ({ percent }) => told.push(percent));
  await journal.update("a", { state: "uploading" });
  const before = readFileSync(path, "utf8");
  journal.noteProgress("a", 1, 4);
  await journal.settled();
  expect([told, readFileSync(path, "utf8")]).toEqual([[0, 25], before]);
  await journal.update("a", { state: "paused" });
  expect(JSON.parse(readFileSync(path, "utf8")).clips.a).toMatchObject({ bytes_sent: 1, bytes_total: 4 });
});
