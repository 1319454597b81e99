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
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const SEEDS = Array.from({ length: Number(process.env.SEEDS ?? 4) }, (_, seed) => seed);
const DEEDS = 80;

/** What the trader asked for last. */
interface Wish {
  /** Undefined when nobody can say: the consent ended while the clip was on its way. */
  video: "raw" | "export" | "none" | undefined;
  isPublic: boolean;
}

test.each(SEEDS)(
  "whatever happens meanwhile, each clip ends in the cloud and in public as it was wished last (seed %i)",
  async (seed) => {
    const random = seededRandom(seed);
    const below = (limit: number) => Math.floor(random() * limit);
    const [service, folder] = await Promise.all([startService(), testFolder()]);
    const { trader, state, faults } = service;
    trader.cloud_sync_enabled = true;
    state.storage.chunkSizeHint = CHUNK;
    const signIn = () => ({
      origin: state.origins.api,
      accountId: trader.id,
      accessToken: state.sessions.open(trader, INSTALLATION).access_token,
    });
    const rig = new SyncRig(folder.path, signIn());
    const clips = Array.from({ length: 6 }, () => rig.addClip(1 + below(2 * CHUNK)));
    const wishes = new Map<string, Wish>(clips.map(({ id }) => [id, { video: "none", isPublic: false }]));
    const viewOf = ({ id }: ClipRecord) => rig.cloud.view(id);
    // While a clip is on its way, the page offers no other upload of it.
    const isBusy = (clip: ClipRecord) => ["queued", "uploading", "verifying"].includes(viewOf(clip).state);
    const pass = async (milliseconds: number) => {
      // An answer from before must not be heard days later.
      await rig.cloud.idle();
      state.clock.advance(milliseconds);
      rig.signIn = signIn();
      await rig.later(milliseconds);
    };
    const changeGate = (blocked: typeof rig.consent.blocked) => {
      rig.consent.blocked = rig.consent.blocked ? null : blocked;
      return rig.cloud.refreshGate();
    };

    const deeds: Record<string, (clip: ClipRecord, wish: Wish) => Promise<unknown> | undefined> = {
      upload(clip, wish) {
        if (isBusy(clip) || viewOf(clip).to_be_posted) return;
        wish.video = "raw";
        return rig.cloud.enqueue(clip.id, { source: "raw" });
      },
      export(clip, wish) {
        if (viewOf(clip).to_be_posted) return;
        const projectSnapshot = rig.change(clip.id, { exportPath: rig.file(1 + below(2 * CHUNK), ".mp4") });
        if (!rig.cloud.takesUnasked(clip.id, true) || rig.consent.blocked) return;
        wish.video = "export";
        return rig.cloud.enqueue(clip.id, { source: "export", projectSnapshot });
      },
      exportAndPost(clip, wish) {
        if (isBusy(clip) || rig.consent.blocked) return;
        rig.change(clip.id, { exportPath: rig.file(1 + below(2 * CHUNK), ".mp4") });
        Object.assign(wish, { video: "export", isPublic: true });
        return rig.cloud.enqueue(clip.id, { source: "export", postWhenSynced: true });
      },
      post(clip, wish) {
        if (viewOf(clip).state !== "synced" || rig.consent.blocked) return;
        wish.isPublic = true;
        return rig.cloud.post(clip.id);
      },
      takeDown(clip, wish) {
        wish.isPublic = false;
        return rig.cloud.unpost(clip.id);
      },
      async delete({ id }, wish) {
        Object.assign(wish, { video: "none", isPublic: false });
        await rig.cloud.removeFromQueue(id);
        await rig.cloud.deleteCloudCopy(id);
      },
      /** At the web site, or at another computer. */
      async changeElsewhere({ id }, wish) {
        const { state: own, to_be_posted } = rig.cloud.view(id);
        const record = state.clips.find(trader, id);
        if (!record || own !== "synced") return;
        if (below(2) && !to_be_posted) {
          wish.isPublic = false;
          return state.clips.unpost(record);
        }
        Object.assign(wish, { video: "none", isPublic: false });
        state.clips.remove(record);
        await pass(MINUTE);
      },
      pause: ({ id }) => rig.cloud.pause(id),
      resume: ({ id }) => rig.cloud.resume(id),
      async withdrawConsent() {
        if (rig.consent.blocked) return;
        rig.consent.blocked = "consent_required";
        await rig.cloud.withdraw();
        for (const clip of clips) {
          const wish = wishes.get(clip.id)!;
          if (viewOf(clip).state !== "deletion_pending") wish.video = undefined;
          wish.isPublic &&= viewOf(clip).posted;
        }
      },
      giveConsent: () => (rig.consent.blocked === "consent_required" ? changeGate(null) : undefined),
      changeAccount: () =>
        rig.consent.blocked === "consent_required" ? undefined : changeGate("not_signed_in"),
      restart: () => rig.restart(),
      kill: () => rig.restart("kill"),
      async outage() {
        faults.restFor(
          (MINUTE + random() * random() * 3 * DAY) / 1000,
          ([429, 500, 503, "none"] as const)[below(4)],
        );
      },
      wait: () => pass(random() * random() * DAY),
      disturb: async () => planBadNetwork(service, random, { count: 10, requests: 60 }),
    };
    const names = Object.keys(deeds);
    const done: string[] = [];
    for (let deed = 0; deed < DEEDS; deed++) {
      const clip = clips[below(clips.length)]!;
      const name = names[below(names.length)]!;
      done.push(`${name} ${clips.indexOf(clip)}`);
      // What cannot be reached now is done later, or has been refused.
      await deeds[name]!(clip, wishes.get(clip.id)!)?.catch(() => {});
      await setTimeout(random() * 20);
    }

    // The longest outage is over.
    await pass(3 * DAY);
    faults.heal();
    rig.consent.blocked = null;
    await rig.cloud.refreshGate();
    // Whoever held a clip lets it go; nobody presses "Try again".
    for (const { id } of clips) await rig.cloud.resume(id);
    for (let hour = 0; hour < 4; hour++) await pass(60 * MINUTE);

    const contentOf = (path: string | undefined) => path && sha256Of(readFileSync(path));
    const found = clips.map((clip) => {
      const { objects = {}, post } = state.clips.find(trader, clip.id) ?? {};
      const { video } = wishes.get(clip.id)!;
      const { rawPath, exportPath } = rig.clips.get(clip.id)!;
      const wished = { raw: rawPath, export: exportPath, none: undefined };
      const isRight =
        !video || contentOf((objects.export ?? objects.source)?.path) === contentOf(wished[video]);
      return { video: isRight ? video : "another", isPublic: post !== undefined, failed: viewOf(clip).error };
    });
    expect(found, done.join(", ")).toEqual(clips.map(({ id }) => ({ ...wishes.get(id), failed: null })));
    await rig.stop();
    await Promise.all([service.stop(), folder.remove()]);
  },
  60_000,
);
