import { Check, Link } from "lucide-react";
import { type MouseEvent, useState } from "react";
import type { CloudSyncState } from "#contract/account/section.ts";
import type { ClipRecord } from "#model/clip.ts";
import { cloudChip } from "../logic/cloudChip.ts";
import { copyToClipboard, useAccountStore } from "../store/index.ts";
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

/** Shows a clip's state in the cloud. For a posted clip it is a button that copies the public link. */
export function CloudChip({ clip }: { clip: ClipRecord }) {
  const view = useAccountStore((state) => state.cloudClips[clip.id]);
  const [copied, setCopied] = useState(false);
  const chip = cloudChip(view);
  // "Local only" would be wrong for a clip of another computer, which is here because it is in the cloud.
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
      className="vl-badge vl-badge--success cloud-chip"
      title={chip.description}
      onClick={copy}
    >
      {copied ? <Check aria-hidden /> : <Link aria-hidden />}
      {copied ? "Link copied" : chip.label}
    </button>
  );
}
