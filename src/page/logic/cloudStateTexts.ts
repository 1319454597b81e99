import type { CloudBlockedReason, CloudClipView, CloudSyncState } from "#contract/account/section.ts";
import { clamp } from "#model/clamp.ts";
import { dateAndTime } from "./clipFacts.ts";
import { formatMegabytes } from "./formats.ts";

/** What a clip's cloud state is called. */
const SYNC_STATES: Record<CloudSyncState, { label: string; description: string }> = {
  local_only: {
    label: "On this computer",
    description: "This clip is stored only on this computer, and not in your cloud library.",
  },
  queued: {
    label: "Queued for upload",
    description: "Waiting to upload. Uploads run in order while Velmora is open.",
  },
  uploading: {
    label: "Uploading",
    description: "You can keep using Velmora; the upload resumes if the connection drops.",
  },
  paused: {
    label: "Upload paused",
    description:
      "Paused by you (or because you are offline / on a metered connection). Nothing has been lost; resume when ready.",
  },
  verifying: {
    label: "Verifying",
    description: "Upload finished. Velmora is checking the file arrived complete and unchanged.",
  },
  synced: { label: "Synced", description: "This clip is in your cloud library." },
  update_pending: {
    label: "Update pending",
    description: "You edited this clip's details or export. The change will sync when you are online.",
  },
  deletion_pending: {
    label: "Deleting cloud copy",
    description: "The cloud copy is being deleted. This clip stays on this computer.",
  },
  error: { label: "Upload failed — will retry", description: "Velmora will retry automatically." },
  blocked: { label: "Not uploaded", description: "" },
};

const SYNC_IS_OFF = "cloud sync is off";
const BLOCKED_REASONS: Record<CloudBlockedReason, string> = {
  sync_off: SYNC_IS_OFF,
  not_signed_in: "you are not signed in",
  consent_required: SYNC_IS_OFF,
  deletion_pending: "your account is scheduled for deletion",
  retention_window: "this clip is older than your cloud retention window",
};

/** Reasons that no upload action can clear. */
export const HARD_BLOCKS: readonly CloudBlockedReason[] = ["deletion_pending", "retention_window"];

export const blockedLabel = (reason: CloudBlockedReason): string =>
  `Not uploaded — ${BLOCKED_REASONS[reason]}`;

const uploadingLabel = (percent: number): string => `Uploading · ${wholePercent(percent)}%`;

/** The upload or post has failed, and Velmora does not try it again by itself. */
export const isGivenUp = ({ error }: CloudClipView): boolean =>
  error?.verdict === "trader" || error?.verdict === "never";

/**
 * Why a clip was not uploaded or posted. A failed upload that Velmora tries again by itself is no problem yet, unless a post
 * waits for it.
 */
export function sharingProblem(view: CloudClipView | undefined): string | undefined {
  if (!view?.error || view.deleting || view.to_be_taken_down) return undefined;
  const { error, state, to_be_posted, posted } = view;
  const version = posted ? "The newer version is not posted" : "Not posted";
  if (isGivenUp(view)) return `${state === "error" ? "Upload failed" : version}. ${error.message}`;
  return to_be_posted && (state === "synced" || state === "error")
    ? `${version} yet. ${error.message} Velmora keeps trying.`
    : undefined;
}

export const wholePercent = (percent: number): number => clamp(Math.round(percent), 0, 100);

export function cloudChip(
  view: CloudClipView | undefined,
): { label: string; description: string; state: CloudSyncState; link?: string | null } | undefined {
  if (!view || !Object.hasOwn(SYNC_STATES, view.state)) return;
  const { state, public_url, blocked_reason } = view;
  if (state === "error" && view.deleting)
    return { label: "Cloud copy not deleted", description: view.error?.message ?? "", state };
  if (view.posted && view.to_be_taken_down)
    return {
      label: "Waiting to be taken down",
      description: "The post is still public, and is removed once the service answers.",
      state: "queued",
    };
  if (view.posted) {
    const place = public_url ? `On your public profile at ${public_url}` : "On your public profile.";
    const description = [sharingProblem(view), place].filter(Boolean).join(" ");
    return { label: "Posted", description, state, link: public_url };
  }
  if (view.to_be_posted && state === "synced")
    return { label: "Waiting to be posted", description: sharingProblem(view) ?? "", state: "queued" };
  const { label, description } = SYNC_STATES[state];
  if (state === "uploading") {
    const sent = `Uploading ${formatMegabytes(view.bytes_sent)} of ${formatMegabytes(view.bytes_total)}.`;
    return { label: uploadingLabel(view.percent), description: `${sent} ${description}`, state };
  }
  if (state === "synced" && view.synced_at) {
    const when = dateAndTime(Date.parse(view.synced_at));
    const facts = [description, `Last verified ${when}.`, sharingProblem(view)];
    return { label, description: facts.filter(Boolean).join(" "), state };
  }
  if (state === "blocked" && blocked_reason)
    return { label: blockedLabel(blocked_reason), description, state };
  if (state === "error" && view.error) {
    const { message, request_id } = view.error;
    const support = request_id ? ` Request ID ${request_id} if you contact support.` : "";
    if (isGivenUp(view)) return { label: "Upload failed", description: `${message}${support}`, state };
    return { label, description: `${message} ${description}${support}`, state };
  }
  return { label, description: sharingProblem(view) ?? description, state };
}
