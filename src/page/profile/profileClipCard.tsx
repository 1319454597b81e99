import { Check, Ellipsis, ExternalLink, Link, Trash2 } from "lucide-react";
import type { PostedClipView } from "#contract/account/profile.ts";
import { usePicture } from "../account/usePicture.ts";
import { useAccountStore } from "../store/index.ts";
import { IconButton, Menu, Spinner } from "../ui/index.ts";
import {
  clipDateLabel,
  clipDurationLabel,
  clipSymbolLabel,
  counted,
  DIRECTION_LABELS,
  pnlClass,
  postedPnlText,
} from "./labels.ts";

interface ProfileClipCardProps {
  clip: PostedClipView;
  /** It waits to be taken down. */
  leaving: boolean;
  copied: boolean;
  onCopy: (link: string) => void;
  onDelete: () => void;
}

export function ProfileClipCard({ clip, leaving, copied, onCopy, onDelete }: ProfileClipCardProps) {
  const busy = useAccountStore((state) => state.unposting.includes(clip.id));
  const openPostedClip = useAccountStore((state) => state.openPostedClip);
  const picture = usePicture(clip.thumbnail_url);
  const symbol = clipSymbolLabel(clip.symbol);
  const direction = DIRECTION_LABELS[clip.direction];
  const pnl = postedPnlText(clip.pnl);
  const duration = clipDurationLabel(clip.duration_ms);
  const date = clipDateLabel(clip.captured_at);

  return (
    <article className="posted-clip" aria-label={[symbol, direction, pnl].filter(Boolean).join(" ")}>
      <div className="posted-clip-frame">
        {picture ? (
          <img {...picture} alt="" loading="lazy" draggable={false} referrerPolicy="no-referrer" />
        ) : (
          <strong className="vl-truncate" aria-hidden>
            {symbol.toUpperCase()}
          </strong>
        )}
        <p className="posted-clip-badges vl-num">
          <span className={pnlClass(clip.pnl.amount)}>{pnl}</span>
          {duration && <span>{duration}</span>}
        </p>
      </div>
      <div className="posted-clip-text">
        <h2 className="vl-truncate">
          {symbol} {direction && <span className="vl-muted">{direction}</span>}
        </h2>
        <p className="vl-truncate vl-muted vl-num">
          <span className={pnlClass(clip.pnl.amount)}>{pnl}</span>
          {leaving ? (
            <span className="profile-warning">Waiting to be taken down</span>
          ) : (
            <>
              <span>{counted(clip.views, "view")}</span>
              {date && <span>{date}</span>}
            </>
          )}
        </p>
      </div>
      <Menu
        label={`Actions for ${symbol}`}
        align="end"
        trigger={(props) => (
          <IconButton size="small" label={`More for ${symbol}`} disabled={busy} {...props}>
            {busy ? <Spinner /> : <Ellipsis />}
          </IconButton>
        )}
        items={[
          { label: "Copy link", icon: copied ? <Check /> : <Link />, onSelect: () => onCopy(clip.page_url) },
          { label: "Open in browser", icon: <ExternalLink />, onSelect: () => openPostedClip(clip.id) },
          { label: "Delete from profile", icon: <Trash2 />, danger: true, onSelect: onDelete },
        ]}
      />
    </article>
  );
}
