import { mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import type { DesktopNotice } from "#contract/desktopApi.ts";
import { silentLogger } from "#core/common/index.ts";
import { ClipStore, ClipVault } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { libraryRequests } from "./libraryRequests.ts";

test("a clip can be deleted when only its folder leaves room to write the library", async () => {
  const vault = new ClipVault(join(temporaryFolder(onTestFinished), "Clips"));
  // Stands where the library is written, so that no write succeeds before it is gone.
  const folder = vault.directoryFor("a");
  const store = new ClipStore(folder, { logger: silentLogger, retryDelayMilliseconds: 0 });
  await store.upsertClip(rawClip({ id: "a" }));
  rmSync(folder);
  mkdirSync(join(folder, "source"), { recursive: true });

  const controller = { async releaseClip(_id: string) {} };
  const { deleteClip } = libraryRequests({ store, vault, controller } as Services, {} as PageEvents);
  expect(await deleteClip("a")).toBe(true);
  expect(JSON.parse(readFileSync(folder, "utf8"))).toMatchObject({ clips: [], deletedClipIds: ["a"] });
});

test("whoever deletes a clip while signed out hears that it stays in the cloud library", async () => {
  const folder = temporaryFolder(onTestFinished);
  const vault = new ClipVault(join(folder, "Clips"));
  const store = new ClipStore(join(folder, "state.json"), { logger: silentLogger });
  const cloudProject = { accountId: "trader", revision: 1, localEditsPending: false };
  await store.upsertClip(rawClip({ id: "a", cloudProject }));
  const told: string[] = [];
  const events = { notify: ({ title }: DesktopNotice) => told.push(title) } as unknown as PageEvents;
  const controller = { async releaseClip(_id: string) {} };
  await libraryRequests({ store, vault, controller } as Services, events).deleteClip("a");
  expect(told).toEqual(["Deleted from this computer only"]);
});
