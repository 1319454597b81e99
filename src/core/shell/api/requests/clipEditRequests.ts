import { readdir, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { receiptsAfterEdit, sendTicker } from "#core/cloud/index.ts";
import { describeError, exists, withTimeLimit } from "#core/common/index.ts";
import { DISK_PATIENCE_MS, ownFolder } from "#core/library/index.ts";
import { ProxyQueue } from "#core/render/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { validateEditSegments } from "#model/editing/editSegments.ts";
import { needsProxy, PROXY_FOLDER, proxyKeyFor, proxyKeyFromFileName } from "#model/editing/segmentProxy.ts";
import { effectiveEdit } from "#model/effectiveEdit.ts";
import { withNotedLook } from "#model/exporting/exportFreshness.ts";
import { renamedTo } from "#model/instruments.ts";
import { laterThan } from "#model/laterTime.ts";
import { isNamedAfterTrades } from "#model/trades.ts";
import type { Handlers } from "../answering.ts";
import type { ClipExporter } from "../clipExporter.ts";
import type { ClipMedia } from "../clipMedia.ts";
import type { ProjectStates } from "../cloud/projectStates.ts";
import { clipFolderOf } from "../cloudClips.ts";
import type { PageEvents } from "../pageEvents.ts";
import type { Services } from "../services.ts";

const CONCURRENT_PROXIES = 2;

/** Through these the clip editor changes a clip and gets the media it plays. */
export function clipEditRequests(
  services: Services,
  events: PageEvents,
  media: ClipMedia,
  projects: ProjectStates,
  keepAsked: ClipExporter["keepAsked"],
): Handlers<
  "readClip" | "saveClipEdit" | "setClipSymbol" | "noteLook" | "ensureClipPreview" | "ensureSegmentProxy"
> {
  const { clips, account, layouts, renderer, room, shell } = services;
  const proxies = new ProxyQueue({
    concurrency: CONCURRENT_PROXIES,
    onChange: (counts) => events.send({ type: "proxy-queue", payload: counts }),
  });

  const proxyFolder = (clip: ClipRecord) => join(clipFolderOf(services, clip), PROXY_FOLDER);

  /** Deletes the previews of segments that the saved edit no longer holds. */
  async function sweepProxies(clip: ClipRecord): Promise<void> {
    const segments = clip.userEdit?.segments ?? [];
    const wanted = new Set(
      segments.filter((segment) => needsProxy(segment, shell.info.platform)).map(proxyKeyFor),
    );
    const folder = proxyFolder(clip);
    const names = await ownFolder(folder)
      .then((own) => readdir(own))
      .catch(() => []);
    const stale = names.filter((name) => {
      const key = proxyKeyFromFileName(name);
      return key !== undefined && !wanted.has(key);
    });
    await Promise.allSettled(stale.map((name) => rm(join(folder, name))));
  }

  return {
    async saveClipEdit(id, userEdit, template) {
      const clip = clips.current(id);
      const layoutId = userEdit.selectedLayoutId;
      if (layoutId && layoutId !== effectiveEdit(clip).layoutId && !layouts.getLayout(layoutId))
        throw new Error("That layout no longer exists.");
      validateEditSegments(userEdit.segments, userEdit.sourceDurationSeconds, "user");
      keepAsked(id);
      // The edit first: copying the footage can take longer than a closing window leaves.
      const stored = await clips.apply(id, (latest) => {
        const edit = { userEdit, template: template ?? latest.template };
        const receipts = receiptsAfterEdit(latest, edit, account?.session.accountId);
        return { ...edit, ...withNotedLook(latest, layouts.getLayouts()), ...receipts };
      });
      await sweepProxies(await media.adopt(stored));
      projects.changed(id);
      return clips.current(id);
    },

    async setClipSymbol(id, symbol) {
      const clip = clips.current(id);
      if (clip.symbol === symbol && !isNamedAfterTrades(clip)) return { clip, cloud: "not-synced" };
      const renamed = await clips.apply(id, (latest) => ({
        ...renamedTo(symbol, latest),
        symbolEditedAt: laterThan(latest.symbolEditedAt),
        cloudSymbol: latest.cloudSymbol ?? latest.symbol,
      }));
      projects.compare(id);
      const cloud = await (account && sendTicker(clips, account.cloud, renamed))?.catch((error) => {
        console.warn(`[ipc] the cloud copy of ${id} kept its old ticker: ${describeError(error)}`);
        return "failed" as const;
      });
      // The page puts the answer in place of its record, and may have saved an edit while the service took its time.
      return { clip: clips.current(id), cloud: cloud ?? "not-synced" };
    },

    noteLook: (id) =>
      clips.apply(id, ({ lookedAt }) => ({ awaitsLook: undefined, lookedAt: laterThan(lookedAt) })),
    // The editor follows what is found out later.
    readClip: (id) => withTimeLimit(media.latest(id), DISK_PATIENCE_MS, "").catch(() => clips.current(id)),
    ensureClipPreview: (id) => media.ensurePreview(clips.current(id)),

    async ensureSegmentProxy(id, segment) {
      const clip = clips.current(id);
      const key = proxyKeyFor(segment);
      const path = join(await ownFolder(proxyFolder(clip)), `${key}.mp4`);
      if (await exists(path)) return { path };
      return proxies.enqueue(id, key, async () => {
        const playable = await media.ensurePreview(clip);
        const report = ({ ratio }: { ratio: number }) =>
          events.send({ type: "proxy-progress", payload: { clipId: id, key, ratio } });
        await room.besideSession([dirname(path)], media.work.signalOf(id), (signal) =>
          renderer.materializeSegmentProxy(playable, segment, path, report, signal),
        );
        await clips.assertKept(id);
        return { path };
      });
    },
  };
}
