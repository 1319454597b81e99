import { readFileSync } from "node:fs";
import { setTimeout } from "node:timers/promises";
import { expect, test } from "vitest";
import { sha256Of } from "#core/common/index.ts";
import { seededRandom } from "#core/common/testing/seededRandom.ts";
import { testFolder } from "#core/render/testing/testFootage.ts";
import type { ClipRecord } from "#model/clip.ts";
import { startService } from "#simulators/service/index.ts";
import { planBadNetwork } from "#simulators/service/library/badNetwork.ts";
import { INSTALLATION, SyncRig } from "./testing/syncRig.ts";

const CHUNK = 262_144;
const contentOf = (path: string | undefined) => path && sha256Of(readFileSync(path));
const SEEDS = Array.from({ length: Number(process.env.SEEDS ?? 3) }, (_, seed) => seed);

test.each(SEEDS)(
  "whatever happens meanwhile, each clip ends in the cloud as it was wished last (seed %i)",
  async (seed) => {
    const random = seededRandom(seed);
    const below = (limit: number) => Math.floor(random() * limit);
    const [service, folder] = await Promise.all([startService(), testFolder()]);
    const { trader, state, faults } = service;
    trader.cloud_sync_enabled = true;
    state.storage.chunkSizeHint = CHUNK;
    const { access_token: accessToken } = state.sessions.open(trader, INSTALLATION);
    const rig = new SyncRig(folder.path, { origin: state.origins.api, accountId: trader.id, accessToken });
    const clips = Array.from({ length: 5 }, () => rig.addClip(1 + below(2 * CHUNK)));
    const wishes = new Map<string, "raw" | "export" | "nothing">();
    const stateOf = ({ id }: ClipRecord) => rig.cloud.view(id).state;

    const deeds: ((clip: ClipRecord) => Promise<unknown> | undefined)[] = [
      (clip) => {
        // While a clip is on its way, the page offers no other upload of it.
        if (["queued", "uploading", "verifying"].includes(stateOf(clip))) return;
        wishes.set(clip.id, "raw");
        return rig.cloud.enqueue(clip.id, { source: "raw" });
      },
      ({ id }) => {
        const projectSnapshot = rig.change(id, { exportPath: rig.file(1 + below(2 * CHUNK), ".mp4") });
        if (!rig.cloud.isWanted(id)) return;
        wishes.set(id, "export");
        return rig.cloud.enqueue(id, { source: "export", projectSnapshot });
      },
      async ({ id }) => {
        wishes.set(id, "nothing");
        await rig.cloud.removeFromQueue(id);
        await rig.cloud.deleteCloudCopy(id);
      },
      ({ id }) => rig.cloud.pause(id),
      ({ id }) => rig.cloud.resume(id),
      () => {
        rig.consent.blocked = rig.consent.blocked ? null : "sync_off";
        return rig.cloud.refreshGate();
      },
      () => rig.restart(),
    ];
    planBadNetwork(service, random, { count: 30, requests: 200 });
    for (let deed = 0; deed < 50; deed++) {
      await deeds[below(deeds.length)]!(clips[below(clips.length)]!);
      await setTimeout(random() * 30);
    }

    faults.heal();
    rig.consent.blocked = null;
    await rig.cloud.refreshGate();
    for (let round = 0; round < 3; round++) {
      for (const { id } of clips) await rig.cloud.retry(id);
      await rig.later();
    }
    for (const { id } of clips) {
      const { source, export: exported } = state.clips.find(trader, id)?.objects ?? {};
      const { rawPath: raw, exportPath } = rig.clips.get(id)!;
      const wish = wishes.get(id) ?? "nothing";
      const wished = { raw, export: exportPath, nothing: undefined }[wish];
      expect([wish, contentOf((exported ?? source)?.path)]).toEqual([wish, contentOf(wished)]);
    }
    await rig.stop();
    await Promise.all([service.stop(), folder.remove()]);
  },
);
