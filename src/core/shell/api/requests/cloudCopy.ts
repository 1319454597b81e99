import type { DesktopNotice } from "#contract/desktopApi.ts";
import { cloudLacks } from "#contract/projectState.ts";
import type { CloudClipRecord } from "#contract/service/clips.ts";
import { isGone } from "#core/account/index.ts";
import { OPENING_DEADLINE_MS } from "#core/cloud/index.ts";
import type { RemovedFolder } from "#core/library/index.ts";
import type { AccountGraph } from "#core/online/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import { receiptsOf } from "#model/receipts.ts";
import { clipName } from "#model/trades.ts";

/** What the trader is told of the cloud copy of a clip that was deleted on this computer. */

/** Any computer of the account may have uploaded, posted or deleted it, so the service is asked. Undefined: it did not say. */
export async function findCloudCopy(
  { api, session }: AccountGraph,
  clipId: string,
): Promise<CloudClipRecord | "none" | undefined> {
  if (!session.accountId) return undefined;
  try {
    const record = await api.call((client) =>
      client.getClip(clipId, { totalTimeoutMs: OPENING_DEADLINE_MS }),
    );
    const { objects, project_available } = record;
    return project_available || objects?.export || objects?.source ? record : "none";
  } catch (error) {
    return isGone(error) ? "none" : undefined;
  }
}

const HERE_ONLY = { level: "info", title: "Deleted from this computer only" } as const;
const ON_WEBSITE = "You can delete it there on the Velmora website.";

/** Says that it stays only where the service has said so. */
export function cloudCopyNotice(
  { cloud, state }: AccountGraph,
  clip: ClipRecord,
  copy: CloudClipRecord | "none" | undefined,
  leftTo: RemovedFolder["leftTo"],
): DesktopNotice | undefined {
  const name = clipName(clip);
  const owners = clip.cloudSource ? [clip.cloudSource] : receiptsOf(clip).filter(({ revision }) => revision);
  const hasReceipt = owners.some(({ accountId }) => accountId === state.ownerOfClips);
  const entry = cloud.journal.get(clip.id);
  if (typeof copy !== "object" && !hasReceipt && owners.length > 0)
    return {
      ...HERE_ONLY,
      message: `${name} may still be in the cloud library of the account that it was synced to. ${ON_WEBSITE}`,
    };
  if (copy === "none" || entry?.deletion) return undefined;
  if (copy) {
    const end = state.section().cloud.retention_ends_at;
    const until = end ? ` until ${dayOf(end)}` : "";
    const edit =
      cloudLacks(clip, state.ownerOfClips) !== "nothing" ? ` ${LOST_EDIT[leftTo ?? "nowhere"]}` : "";
    return copy.post && !entry?.take_down
      ? {
          level: "warning",
          title: "Deleted here, but still posted",
          message: `${name} stays on your public page and in your cloud library${until}. Open Profile to take it down.${edit}`,
        }
      : { ...HERE_ONLY, message: `${name} stays in your cloud library${until}. ${ON_WEBSITE}${edit}` };
  }
  if (entry?.posted && !entry.take_down)
    return {
      level: "warning",
      title: "Deleted here, but it may still be posted",
      message: `Velmora could not ask where ${name} still is. Open Profile to see whether it is posted, and to take it down.`,
    };
  return (entry ? cloud.hasVideo(clip.id) : hasReceipt)
    ? { ...HERE_ONLY, message: `${name} may still be in your cloud library. ${ON_WEBSITE}` }
    : undefined;
}

const LOST_EDIT = {
  trash: "Your last edit is not there, but in the trash with the clip’s folder.",
  nowhere: "Your last edit is not there.",
};

const dayOf = (time: string): string => new Date(time).toLocaleDateString("en-US", { dateStyle: "long" });
