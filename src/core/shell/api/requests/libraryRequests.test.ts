import { randomUUID } from "node:crypto";
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import type { DesktopEvent, DesktopNotice } from "#contract/desktopApi.ts";
import { toCreateClipRequest } from "#core/cloud/facts/clipRequests.ts";
import type { CloudRenderService } from "#core/cloud/index.ts";
import { UNKNOWN_POST } from "#core/cloud/sync/entry.ts";
import { silentLogger } from "#core/common/index.ts";
import { ClipStore, ClipVault } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { accountRig } from "#core/online/testing/accountRig.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { Account } from "#simulators/service/index.ts";
import type { CloudClip } from "#simulators/service/library/clipLibrary.ts";
import { ClipWork } from "../clipWork.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { libraryRequests } from "./libraryRequests.ts";

test("a clip can be deleted when only its folder leaves room to write the library", async () => {
  const vault = new ClipVault(join(temporaryFolder(onTestFinished), "Clips"));
  // Stands where the library is written, so that no write succeeds before it is gone.
  const folder = vault.directoryFor("a");
  const store = new ClipStore(folder, { logger: silentLogger, retryDelayMilliseconds: 0 });
  await store.upsertClip(rawClip({ id: "a" }));
  mkdirSync(join(folder, "source"), { recursive: true });

  const controller = { async releaseDeletedClips() {} };
  const services = { store, vault, controller } as Services;
  const { deleteClip } = libraryRequests(services, {} as PageEvents, new ClipWork());
  expect(await deleteClip("a")).toBe(true);
  expect(JSON.parse(readFileSync(folder, "utf8"))).toMatchObject({ deletedClipIds: ["a"] });
});

test("a deletion that cannot be written down fails, but the clip leaves the page, as its folder is gone", async () => {
  const folder = temporaryFolder(onTestFinished);
  const vault = new ClipVault(join(folder, "Clips"));
  const store = new ClipStore(join(folder, "state.json"), {
    logger: silentLogger,
    retryDelayMilliseconds: 0,
  });
  await store.upsertClip(rawClip({ id: "a" }));
  mkdirSync(join(folder, "state.json", "in the way"), { recursive: true });

  const sent: DesktopEvent[] = [];
  const events = { send: (event: DesktopEvent) => sent.push(event) } as unknown as PageEvents;
  const controller = { async releaseDeletedClips() {} };
  const { deleteClip } = libraryRequests({ store, vault, controller } as Services, events, new ClipWork());
  await expect(deleteClip("a")).rejects.toThrow();
  expect(sent).toEqual([{ type: "clips-removed", payload: { ids: ["a"] } }]);
});

test("whoever deletes a clip is told where it still is, also when signed out, and finds its finished files in the trash", async () => {
  const rig = await accountRig();
  const before = await rig.launch();
  await before.signIn();
  const { journal } = before.cloudQueues.current;
  await journal.update("synced", { cloud: { source_uploaded: true } });
  await journal.update("posted", { cloud: { source_uploaded: true }, posted: UNKNOWN_POST });
  await journal.update("being taken down", {
    cloud: { source_uploaded: true },
    posted: UNKNOWN_POST,
    take_down: { attempts: 0 },
  });
  await journal.update("being replaced", {
    state: "paused",
    cloud: { synced_at: "2026-03-04T15:00:00.000Z" },
  });
  await journal.update("half sent", { state: "paused", cloud: { cloud_created: true } });
  const sent = { bytes_sent: 9, bytes_total: 9, cloud: { cloud_created: true, source_uploaded: true } };
  await journal.update("unfinished", { state: "error", ...sent });
  await before.send({ type: "account.logout" });
  await before.dispose();

  const folder = temporaryFolder(onTestFinished);
  const vault = new ClipVault(join(folder, "Clips"), {
    moveToTrash: async (path) => renameSync(path, join(folder, basename(path))),
  });
  const store = new ClipStore(join(folder, "state.json"), { logger: silentLogger });
  const told: string[] = [];
  const events = { notify: ({ title }: DesktopNotice) => told.push(title) } as unknown as PageEvents;
  const controller = { async releaseDeletedClips() {} };
  const account = await rig.launch();
  const services = { store, vault, controller, account };
  const { deleteClip } = libraryRequests(services as unknown as Services, events, new ClipWork());
  // What an edit leaves on a clip that was never uploaded.
  const cloudProject = { accountId: rig.trader.id, localEditsPending: true };
  for (const id of [
    "edited",
    "half sent",
    "unfinished",
    "being replaced",
    "synced",
    "posted",
    "being taken down",
    "uploaded elsewhere",
  ]) {
    const revision = id === "uploaded elsewhere" ? 1 : undefined;
    await store.upsertClip(rawClip({ id, cloudProject: { ...cloudProject, revision } }));
    mkdirSync(vault.directoryFor(id), { recursive: true });
    for (const name of ["preview.mp4", `.preview-${process.pid}-17.tmp.mp4`])
      writeFileSync(join(vault.directoryFor(id), name), "video");
    await deleteClip(id);
  }
  expect(told).toEqual([
    ...Array(4).fill("Moved to the trash"),
    "Deleted from this computer only",
    "Moved to the trash",
    "Deleted from this computer only",
    "Moved to the trash",
    "Deleted here, but it may still be posted",
    "Moved to the trash",
    "Deleted from this computer only",
    "Moved to the trash",
    "Deleted from this computer only",
  ]);
  expect(readdirSync(join(folder, "edited"))).toEqual(["preview.mp4"]);
  const statesOf = (...ids: string[]) => ids.map((id) => account.cloud.view(id).state);
  expect(statesOf("half sent", "unfinished")).toEqual(["local_only", "deletion_pending"]);
});

test.each<
  [
    string,
    (clip: CloudClip, account: Account) => unknown,
    Partial<ClipRecord["cloudProject"]> | undefined,
    RegExp | undefined,
  ]
>([
  [
    "is posted by another computer",
    (clip) => Object.assign(clip, { post: { posted_at: clip.updated_at } }),
    undefined,
    /still posted: .*stays on your public page/,
  ],
  ["is gone from there", (clip) => Object.assign(clip, { objects: {} }), undefined, undefined],
  [
    "has an older edit there, which is kept for a while",
    (_, account) => Object.assign(account, { retention_ends_at: "2027-03-04T12:00:00.000Z" }),
    { localEditsPending: true },
    /stays in your cloud library until March 4, 2027\..* Your last edit is not there, but in the trash/,
  ],
  [
    "belongs to another account",
    (clip) => Object.assign(clip, { objects: {} }),
    { accountId: "another" },
    /may still be in the cloud library of the account/,
  ],
])("whoever deletes a clip that %s hears what the service says", async (_, arrange, receipt, told) => {
  const rig = await accountRig();
  const id = randomUUID();
  const copy = rig.state.clips.add(rig.trader, toCreateClipRequest(rawClip({ id }), "1"));
  const path = rig.state.storage.newPath();
  writeFileSync(path, "video");
  const video = { path, size: 5, content_type: "video/mp4", checksum_sha256: "0".repeat(64) };
  rig.state.clips.store(copy, "export", video);
  arrange(copy, rig.trader);
  const account = await rig.launch();
  await account.signIn();
  const folder = temporaryFolder(onTestFinished);
  const vault = new ClipVault(join(folder, "Clips"), {
    moveToTrash: async (path) => renameSync(path, join(folder, basename(path))),
  });
  const store = new ClipStore(join(folder, "state.json"), { logger: silentLogger });
  const cloudProject = { accountId: rig.trader.id, revision: 1, localEditsPending: false, ...receipt };
  await store.upsertClip(rawClip({ id, ...(receipt && { cloudProject }) }));
  mkdirSync(vault.directoryFor(id), { recursive: true });
  writeFileSync(join(vault.directoryFor(id), "preview.mp4"), "video");
  const notices: string[] = [];
  const notify = ({ title, message }: DesktopNotice) => notices.push(`${title}: ${message}`);
  const services = { store, vault, account, controller: { async releaseDeletedClips() {} } };
  const events = { notify } as unknown as PageEvents;
  await libraryRequests(services as unknown as Services, events, new ClipWork()).deleteClip(id);
  expect(notices.slice(1)).toEqual(told ? [expect.stringMatching(told)] : []);
});

test("a clip that is deleted just before a quit is not posted at the next start, however slow the disk is", async () => {
  const rig = await accountRig();
  const account = await rig.launch();
  await account.signIn();
  const cloud = account.cloudQueues.current;
  await cloud.journal.update("a", {
    state: "synced",
    cloud: { source_uploaded: true },
    post: { video: null, attempts: 0 },
  });
  const store = { getClip: () => rawClip({ id: "a" }), removeClip: () => new Promise(() => {}) };
  const renders = { abandon: vi.fn(async () => {}) };
  const { deleteClip } = libraryRequests(
    { store, account: { cloud, session: account.session } } as unknown as Services,
    {} as PageEvents,
    new ClipWork(),
    renders as unknown as CloudRenderService,
  );
  void deleteClip("a");
  await setImmediate();
  await account.dispose();
  expect(renders.abandon).toHaveBeenCalled();
  expect(JSON.parse(readFileSync(cloud.journal.filePath, "utf8")).clips.a.post_when_synced).toBe(false);
});
