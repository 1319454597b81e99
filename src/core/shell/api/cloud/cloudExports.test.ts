import { mkdtemp, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import type { CloudRenderJob } from "#contract/service/renders.ts";
import type { CloudRenderJobEntry, RenderOrder } from "#core/cloud/index.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { removeFolder } from "#core/common/testing/removeFolder.ts";
import { ClipChanges, ClipStore, ClipVault } from "#core/library/index.ts";
import { rawClip } from "#core/library/testing/clips.ts";
import type { AccountGraph } from "#core/online/index.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";
import { CloudExports } from "./cloudExports.ts";

const size = { width: 1920, height: 1080 };
const resolution = { requested: 1080, applied: 1080, ...size, sourceWidth: 1920, sourceHeight: 1080 };
const result = {
  verified: { durationSeconds: 1, ...size },
  resolution: { ...resolution, upscaled: false },
  settings: {},
};

test("an export whose still has to wait for other media work gets it later, and never keeps the old one", async () => {
  const folder = await mkdtemp(join(tmpdir(), "velmora-cloud-export-"));
  const outputPath = join(folder, "final.mp4");
  await writeFile(outputPath, "video");
  const store = new ClipStore(join(folder, "state.json"));
  await store.load();
  const clip = rawClip({ id: "c", thumbnailPath: "old.jpg" });
  await store.upsertClip(clip);
  const clips = new ClipChanges(store, new ClipVault(join(folder, "Clips"), { isDeleted: () => false }));
  let finishStill = (_path: string) => {};
  const still = new Promise<string>((resolve) => {
    finishStill = resolve;
  });
  const writeThumbnail = vi.fn(() => still);
  const services = {
    store,
    clips,
    renderer: { writeThumbnail },
    shell: { info: { version: "1" } },
  } as unknown as Services;
  const session = { accountId: "ada" };
  const account = { session, directory: folder, state: {} };
  const exports = new CloudExports(
    services,
    account as unknown as AccountGraph,
    {} as PageEvents,
    {} as ConstructorParameters<typeof CloudExports>[3],
  );
  const entry = { clip, accountId: "ada", outputPath, recipe: {} } as CloudRenderJobEntry;
  vi.spyOn(exports.renders, "render").mockImplementation((_, keep) =>
    keep(entry, { result } as CloudRenderJob),
  );
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const exporting = exports.export({} as RenderOrder);
    await eventually(() => expect(writeThumbnail).toHaveBeenCalled());
    await vi.advanceTimersByTimeAsync(5000);
    expect((await exporting).completed).toMatchObject({ status: "ready", thumbnailPath: undefined });
    finishStill("new.jpg");
    await eventually(() => expect(store.getClip("c")?.thumbnailPath).toBe("new.jpg"));
  } finally {
    vi.useRealTimers();
    await removeFolder(folder);
  }
});
