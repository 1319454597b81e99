import { randomUUID } from "node:crypto";
import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, test } from "vitest";
import { isPassing } from "#core/account/index.ts";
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
const SEEDS = Array.from({ length: Number(process.env.SEEDS ?? 8) }, (_, seed) => seed);
const DEEDS = 80;
/** The deeds of every second run, whose clips are in the cloud from the start. */
const PUBLIC_DEEDS = [
  ...["post", "takeDown", "postElsewhere", "takeDownElsewhere"],
  ...["post", "takeDown", "restart", "kill", "killLaptop", "outage", "unplug", "wait", "disturb"],
];

/** By these codes a clip says that its post, upload or deletion has ended, since something newer was said elsewhere. */
const SAID_ELSEWHERE: unknown[] = ["conflict", "not_found"];

/** What the trader asked for last; undefined when nobody can say, for the service did not answer or had to refuse. */
interface Wish {
  video: "raw" | "export" | "none" | undefined;
  isPublic: boolean | undefined;
  /** The checksums of the videos for which somebody has pressed "Post" since the clip was taken down last. */
  meant: Set<string | undefined>;
}

test.each(SEEDS)(
  "whatever happens meanwhile, each clip ends in the cloud and in public as it was wished last, and both computers say so (seed %i)",
  async (seed) => {
    const random = seededRandom(seed);
    const below = (limit: number) => Math.floor(random() * limit);
    const [service, folder] = await Promise.all([startService(), testFolder()]);
    const { trader, state, faults } = service;
    trader.cloud_sync_enabled = true;
    state.storage.chunkSizeHint = CHUNK;
    const signIn = (installationId: string = randomUUID()) => ({
      origin: state.origins.api,
      accountId: trader.id,
      accessToken: state.sessions.open(trader, { ...INSTALLATION, id: installationId }).access_token,
      installationId,
    });
    const rig = new SyncRig(folder.path, signIn());
    mkdirSync(join(folder.path, "laptop"));
    /** Knows the clips from the profile alone. */
    const laptop = new SyncRig(join(folder.path, "laptop"), signIn());
    const clips = Array.from({ length: 6 }, () => rig.addClip(1 + below(2 * CHUNK)));
    const wishes = new Map<string, Wish>(
      clips.map(({ id }) => [id, { video: "none", isPublic: false, meant: new Set() }]),
    );
    const contentOf = (path: string | undefined) => path && sha256Of(readFileSync(path));
    const videoOf = (clip: ClipRecord) => {
      const { objects } = recordOf(clip) ?? {};
      return (objects?.export ?? objects?.source)?.checksum_sha256;
    };
    const viewOf = ({ id }: ClipRecord) => rig.cloud.view(id);
    const recordOf = ({ id }: ClipRecord) => state.clips.find(trader, id);
    // While a clip is on its way, the page offers no other upload of it.
    const isBusy = (clip: ClipRecord) => ["queued", "uploading", "verifying"].includes(viewOf(clip).state);
    const pass = async (milliseconds: number) => {
      // No answer may arrive days after its request.
      await Promise.all([rig.cloud.idle(), laptop.cloud.idle()]);
      state.clock.advance(milliseconds);
      for (const computer of [rig, laptop]) {
        computer.signIn = signIn(computer.signIn.installationId);
        await computer.later(milliseconds);
      }
    };
    const changeGate = (blocked: typeof rig.consent.blocked) => {
      rig.consent.blocked = rig.consent.blocked ? null : blocked;
      return rig.cloud.refreshGate();
    };
    const post = async (computer: SyncRig, clip: ClipRecord, wish: Wish) => {
      wish.isPublic = undefined;
      wish.meant.add(videoOf(clip));
      await computer.cloud.post(clip.id);
      wish.isPublic = true;
    };

    const takenDown = (wish: Wish) => {
      wish.isPublic = false;
      wish.meant.clear();
    };
    /** A computer that has to wait with this takes down only the post that it knew of. */
    const takeDown = async ({ cloud, journal }: SyncRig, clip: ClipRecord, wish: Wish) => {
      const { posted_at = "", video } = recordOf(clip)?.post ?? {};
      const isKnown = posted_at <= (journal.of(clip.id).post_seen_at ?? "");
      takenDown(wish);
      await cloud.unpost(clip.id).catch(() => {
        if (isKnown) return;
        wish.isPublic = undefined;
        wish.meant.add(video?.checksum_sha256);
      });
    };

    const deeds: Record<string, (clip: ClipRecord, wish: Wish) => Promise<unknown> | undefined> = {
      upload(clip, wish) {
        if (isBusy(clip)) return;
        // The export was to be posted. Nobody can say whether the recording is, too.
        if (rig.journal.of(clip.id).post) wish.isPublic = undefined;
        wish.video = "raw";
        return rig.cloud.enqueue(clip.id, { source: "raw" });
      },
      export(clip, wish) {
        const projectSnapshot = rig.change(clip.id, { exportPath: rig.file(1 + below(2 * CHUNK), ".mp4") });
        if (!rig.cloud.takesUnasked(clip.id, true) || rig.consent.blocked) return;
        wish.video = "export";
        // It may have taken the place of the one that was to be posted.
        if (rig.journal.of(clip.id).post) wish.isPublic = undefined;
        return rig.cloud.enqueue(clip.id, { source: "export", projectSnapshot });
      },
      exportAndPost(clip, wish) {
        if (isBusy(clip) || rig.consent.blocked) return;
        const { exportPath } = rig.change(clip.id, {
          exportPath: rig.file(1 + below(2 * CHUNK), ".mp4"),
        });
        Object.assign(wish, { video: "export", isPublic: true });
        wish.meant.add(contentOf(exportPath));
        return rig.cloud.enqueue(clip.id, { source: "export", postWhenSynced: true });
      },
      post(clip, wish) {
        if (viewOf(clip).state !== "synced" || rig.consent.blocked) return;
        return post(rig, clip, wish);
      },
      takeDown: (clip, wish) => takeDown(rig, clip, wish),
      postElsewhere(clip, wish) {
        if (viewOf(clip).state !== "synced") return;
        return post(laptop, clip, wish);
      },
      async takeDownElsewhere(clip, wish) {
        if (!recordOf(clip)?.post) return;
        await takeDown(laptop, clip, wish);
      },
      async delete({ id }, wish) {
        wish.video = "none";
        takenDown(wish);
        await rig.cloud.removeFromQueue(id);
        await rig.cloud.deleteCloudCopy(id);
      },
      async deleteElsewhere(clip, wish) {
        const record = recordOf(clip);
        if (!record || viewOf(clip).state !== "synced") return;
        wish.video = "none";
        takenDown(wish);
        state.clips.remove(record);
        await pass(MINUTE);
      },
      pause: ({ id }) => rig.cloud.pause(id),
      resume: ({ id }) => rig.cloud.resume(id),
      async withdrawConsent() {
        if (rig.consent.blocked) return;
        rig.consent.blocked = "consent_required";
        for (const clip of clips) {
          const wish = wishes.get(clip.id)!;
          if (viewOf(clip).state !== "deletion_pending") wish.video = undefined;
          if (rig.journal.of(clip.id).post) wish.isPublic = undefined;
        }
        await rig.cloud.withdraw();
      },
      giveConsent: () => (rig.consent.blocked === "consent_required" ? changeGate(null) : undefined),
      changeAccount: () =>
        rig.consent.blocked === "consent_required" ? undefined : changeGate("not_signed_in"),
      restart: () => rig.restart(),
      kill: () => rig.restart("kill"),
      killLaptop: () => laptop.restart("kill"),
      async outage() {
        faults.restFor(
          (MINUTE + random() * random() * 3 * DAY) / 1000,
          ([429, 500, 503, "none"] as const)[below(4)],
        );
      },
      async unplug() {
        const { installationId } = (below(2) ? rig : laptop).signIn;
        if (!faults.offline.delete(installationId)) faults.offline.add(installationId);
      },
      wait: () => pass(random() * random() * DAY),
      disturb: async () => planBadNetwork(service, random, { count: 10, requests: 60 }),
    };
    const names = seed % 2 ? PUBLIC_DEEDS : Object.keys(deeds);
    if (seed % 2) for (const clip of clips) await deeds.upload!(clip, wishes.get(clip.id)!);
    await rig.cloud.idle();
    const done: string[] = [];
    for (let deed = 0; deed < DEEDS; deed++) {
      const clip = clips[below(clips.length)]!;
      const name = names[below(names.length)]!;
      done.push(`${name} ${clips.indexOf(clip)}`);
      // A deed that fails now is done later, or has been refused.
      await deeds[name]!(clip, wishes.get(clip.id)!)?.catch(() => {});
      await setTimeout(random() * 20);
      // A post that was wished for the end of an upload ends with a refusal.
      for (const { id } of clips) {
        const { error } = rig.journal.of(id);
        if (error && !isPassing(error)) wishes.get(id)!.isPublic &&= undefined;
      }
    }

    // The longest outage is over.
    faults.offline.clear();
    await pass(3 * DAY);
    faults.heal();
    rig.consent.blocked = null;
    await rig.cloud.refreshGate();
    // Whoever held a clip lets it go, and what has failed six times is tried once more.
    for (const { id } of clips) await rig.cloud.retry(id);
    for (let hour = 0; hour < 4; hour++) await pass(60 * MINUTE);

    const found = clips.map((clip) => {
      const { objects = {}, post } = recordOf(clip) ?? {};
      const { video, isPublic, meant } = wishes.get(clip.id)!;
      const { rawPath, exportPath } = rig.clips.get(clip.id)!;
      const wished = { raw: rawPath, export: exportPath, none: undefined };
      const isRight =
        !video || contentOf((objects.export ?? objects.source)?.path) === contentOf(wished[video]);
      const isPosted = post !== undefined;
      return {
        video: isRight ? video : "another",
        isPublic: isPublic === undefined ? undefined : isPosted,
        isAnotherPublic: post !== undefined && !meant.has(post.video.checksum_sha256),
        says: [rig, laptop].map(
          ({ cloud, journal }) => !journal.get(clip.id) || cloud.view(clip.id).posted === isPosted,
        ),
        failed: SAID_ELSEWHERE.includes(viewOf(clip).error?.code) ? null : viewOf(clip).error,
      };
    });
    expect(found, done.join(", ")).toEqual(
      clips.map(({ id }) => {
        const { video, isPublic } = wishes.get(id)!;
        return { video, isPublic, isAnotherPublic: false, says: [true, true], failed: null };
      }),
    );
    await Promise.all([rig.stop(), laptop.stop()]);
    await Promise.all([service.stop(), folder.remove()]);
  },
);
