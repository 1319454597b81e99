import { Check, Link } from "lucide-react";
import { type MouseEvent, useState } from "react";
import type { CloudSyncState } from "#contract/account/section.ts";
import type { ListedClip } from "#model/clip.ts";
import { isChangedSince } from "#model/exporting/exportFreshness.ts";
import { cloudChip } from "../logic/cloudStateTexts.ts";
import { isOlderPosted } from "../logic/posting.ts";
import { activeAccountId, copyToClipboard, useAccountStore, useVelmoraStore } from "../store/index.ts";
import type { BadgeTone } from "../ui/index.ts";
import "./cloud.css";

const TONES: Partial<Record<CloudSyncState, BadgeTone>> = {
  queued: "info",
  uploading: "info",
  verifying: "info",
  update_pending: "info",
  synced: "success",
  paused: "warning",
  blocked: "warning",
  error: "destructive",
};

const OLDER_IS_POSTED =
  "Your public page shows an earlier version of this clip. To replace it, open the clip and choose “Post this version” under Posted.";

/** Shows a clip's state in the cloud. For a posted clip it is a button that copies the public link. */
export function CloudChip({ clip }: { clip: ListedClip }) {
  const view = useAccountStore((state) => state.cloudClips[clip.id]);
  const accountId = useAccountStore((state) => activeAccountId(state.section));
  const [copied, setCopied] = useState(false);
  const layouts = useVelmoraStore((state) => state.boot?.layouts);
  // Another design of its layout is meant for later clips.
  const isOlder = isOlderPosted(clip, view, (video) => isChangedSince(video, clip, layouts ?? []), accountId);
  const chip = cloudChip(view);
  // "On this computer" would be wrong for a clip of another computer, which is here because it is in the cloud.
  if (!chip || (clip.cloudSource && chip.state === "local_only" && !chip.link)) return null;
  const { link } = chip;
  if (!link) {
    return (
      <span
        className={`vl-badge vl-badge--${TONES[chip.state] ?? "neutral"} cloud-state`}
        title={chip.description}
      >
        <span className="vl-truncate">{chip.label}</span>
      </span>
    );
  }
  const copy = (event: MouseEvent) => {
    event.stopPropagation();
    copyToClipboard(link).then(
      () => setCopied(true),
      () => setCopied(false),
    );
  };
  return (
    <button
      type="button"
      className={`vl-badge vl-badge--${isOlder ? "warning" : "success"} cloud-chip`}
      title={isOlder ? `${OLDER_IS_POSTED} ${chip.description}` : chip.description}
      onClick={copy}
    >
      {copied ? <Check aria-hidden /> : <Link aria-hidden />}
      {copied ? "Link copied" : isOlder ? "Earlier version posted" : chip.label}
    </button>
  );
}
