/*
 * Draws a clip in two forms, a tile and a dense row, put together from the same small parts.
 * Either form asks for the running export once and spreads the result into the parts that show it,
 * so these agree with each other. Notices and the progress bar belong to the tile. In both forms
 * the actions are mounted only after the clip has been reached, and the select control appears
 * only where clips can be merged.
 */
import { Eye, TriangleAlert } from "lucide-react";
import { memo, useState } from "react";
import { hasMedia, type ListedClip } from "#model/clip.ts";
import { formatDuration } from "#model/tradeFigures.ts";
import { clipName, heldSeconds } from "#model/trades.ts";
import { CloudChip } from "../account/cloudChip.tsx";
import { captureTime, mergeLabel } from "../logic/clipFacts.ts";
import { formatPnl, TONE_CLASSES, tone } from "../logic/formats.ts";
import {
  awaitsFootage,
  clipStatus,
  LOOK_FIRST,
  STILL_RECORDING,
  signedQuantity,
  useVelmoraStore,
} from "../store/index.ts";
import { Badge, Progress } from "../ui/index.ts";
import { ClipActions } from "./clipActions.tsx";
import { ClipSelectControl, ClipThumbnail } from "./clipThumbnail.tsx";
import { useExportFault } from "./useExportFault.ts";
import { useRunningExport } from "./useRunningExport.ts";
import "./clips.css";

interface ClipProps {
  clip: ListedClip;
  /**
   * Left out, it counts as false: there is no select control, and a press with Command or Control
   * held just opens the clip.
   */
  mergeable?: boolean;
}

/**
 * The actions of a clip show only while it is pointed at or holds the focus, and are not built before:
 * scrolling then draws half as much. Only a pointer that moves counts, not one that rests while clips scroll
 * past beneath it.
 */
function useReached() {
  // Goes to true once and is not set back here, so the actions stay mounted after the first
  // contact. Further pointer moves set the same value and cause no new work of note.
  const [reached, setReached] = useState(false);
  const reach = () => setReached(true);
  // React's focus event bubbles, so focus on any control inside the article counts. Someone using
  // the keyboard reaches the thumbnail first, and the actions are then built behind it.
  return { reached, reach: { onPointerMove: reach, onFocus: reach } };
}

/**
 * Takes its fields from the hook's return type, so the result can be spread into a part as it is.
 */
interface RenderingProps extends ReturnType<typeof useRunningExport> {
  clip: ListedClip;
}

/** A clip as a tile. */
export const ClipCard = memo(({ clip, mergeable = false }: ClipProps) => {
  // The tile shows two durations that can differ: the clip's own length over the picture, and the
  // time the trade was held in the foot.
  const { reached, reach } = useReached();
  // Once this has a stage, the notices drop the failure message, so a retried export does not run
  // beneath its old error.
  const rendering = useRunningExport(clip);
  return (
    <article className="clip-card" {...reach}>
      <div className="clip-picture">
        <ClipThumbnail clip={clip} mergeable={mergeable} />
        {mergeable && <ClipSelectControl clip={clip} reached={reached} />}
        <span className="clip-sync">
          <CloudChip clip={clip} />
        </span>
        <div className="clip-overlay">
          <span className="clip-length vl-num">{formatDuration(clip.durationSeconds)}</span>
          <ClipNotices clip={clip} {...rendering} />
        </div>
        <ClipProgress clip={clip} {...rendering} />
      </div>
      <div className="clip-head">
        <ClipName clip={clip} />
        <ClipResult clip={clip} />
      </div>
      <div className="clip-facts">
        <ClipTrade clip={clip} />
        <ClipStatusBadge clip={clip} {...rendering} />
      </div>
      <div className="clip-foot">
        <span className="clip-when vl-num vl-truncate">
          {formatDuration(heldSeconds(clip))} held · {captureTime(clip)}
        </span>
        {reached && <ClipActions clip={clip} />}
      </div>
    </article>
  );
});

/** A clip as a dense line. */
export const ClipRow = memo(({ clip, mergeable = false }: ClipProps) => {
  // The row's foot gives the clip's length, where the tile's foot gives the time held. The state
  // of an export reaches the row through the status badge.
  const { reached, reach } = useReached();
  const rendering = useRunningExport(clip);
  return (
    <article className="clip-row" {...reach}>
      {mergeable && <ClipSelectControl clip={clip} reached={reached} />}
      <ClipThumbnail clip={clip} mergeable={mergeable} />
      <ClipName clip={clip} />
      <ClipTrade clip={clip} />
      <ClipResult clip={clip} />
      <ClipStatusBadge clip={clip} {...rendering} />
      <div className="clip-foot">
        <span className="clip-when vl-num vl-truncate">
          {formatDuration(clip.durationSeconds)} · {captureTime(clip)}
        </span>
        {reached && <ClipActions clip={clip} />}
      </div>
    </article>
  );
});

/**
 * A name too long for its place is cut off, so the title holds it in full. The automatic direction
 * lets a name in a right-to-left script read correctly.
 */
function ClipName({ clip }: { clip: ListedClip }) {
  const label = clipName(clip);
  return (
    <strong className="clip-name vl-truncate" dir="auto" title={label}>
      {label}
    </strong>
  );
}

function ClipTrade({ clip }: { clip: ListedClip }) {
  // A merged clip shows its merge label in place of side and quantity. For other clips a quantity
  // of 0 is left out, and the side stands alone.
  if (clip.merge) return <span className="clip-merged vl-muted">{mergeLabel(clip.merge)}</span>;
  return (
    <span className="clip-trade">
      <Badge tone={clip.side === "long" ? "success" : "destructive"}>
        {clip.side === "long" ? "Long" : "Short"}
      </Badge>
      {clip.quantity !== 0 && <Badge>{signedQuantity(clip)}</Badge>}
    </span>
  );
}

/**
 * A result of exactly 0 takes the colours of a gain without asking tone; any other amount, such as
 * -5, goes through it.
 */
const ClipResult = ({ clip }: { clip: ListedClip }) => (
  <span className={`clip-result vl-num ${TONE_CLASSES[clip.pnl === 0 ? "up" : tone(clip.pnl)]}`}>
    {formatPnl(clip.pnl, clip.pnlUnit)}
  </span>
);

function ClipStatusBadge({ clip, stage, ratio }: RenderingProps) {
  const recording = useVelmoraStore(({ boot }) => awaitsFootage(clip, boot));
  const fault = useExportFault(clip);
  // Recording wins over status, export and fault. The badge class stands after the spread so that
  // it holds in any case.
  const { label, detail, badge } = recording
    ? { ...STILL_RECORDING, badge: "vl-badge--info" }
    : clipStatus(clip, stage, ratio, fault);
  return (
    <span className={`clip-status vl-badge ${badge}`} title={detail}>
      <span className="vl-truncate">{label}</span>
    </span>
  );
}

function ClipProgress({ clip, exporting, stage, ratio }: RenderingProps) {
  if (!exporting) return null;
  // Takes its texts from the same function as the badge, but without a fault. A ratio not yet
  // known is drawn as 0, so the bar is there from the start.
  const { label, detail } = clipStatus(clip, stage, ratio);
  return (
    <div className="clip-progress">
      <Progress label={label} detail={detail} ratio={ratio ?? 0} />
    </div>
  );
}

/** What a gap means for the export. The number of segments says nothing of a merged clip, which is a single file. */
function describeGap(clip: ListedClip): string {
  // A merged clip gets the general sentence alone. For another clip with 3 segments and 12.34
  // seconds held, the text goes on with "3 segment(s) are on disk for a 12.3s trade."
  const { merge, segments } = clip;
  const effect = "One or more segments of the recording are missing, so the exported clip will jump.";
  if (merge) return effect;
  return `${effect} ${segments.length} segment(s) are on disk for a ${heldSeconds(clip).toFixed(1)}s trade.`;
}

/** A failed clip that has footage was recorded, so it is its export that failed. */
function failureTitle(clip: ListedClip): string {
  // Media is tested before the merge, so a merged clip that has its file reads "Export failed".
  // Only without media do the titles for a merge and a capture differ.
  if (hasMedia(clip)) return "Export failed";
  return clip.merge ? "Merge failed" : "Capture reported a failure";
}

/** What went wrong with the footage and with its export. */
const ClipNotices = ({ clip, stage }: RenderingProps) => (
  <>
    {clip.awaitsLook && (
      <div className="clip-notice clip-notice--gap">
        <strong>
          <Eye aria-hidden />
          {LOOK_FIRST.title}
        </strong>
        <p>{LOOK_FIRST.message}</p>
      </div>
    )}
    {clip.hasGaps && (
      <div className="clip-notice clip-notice--gap">
        <strong>
          <TriangleAlert aria-hidden />
          The retained footage has a gap
        </strong>
        <p>{describeGap(clip)}</p>
      </div>
    )}
    {clip.status === "failed" && !stage && (
      <div className="clip-notice clip-notice--failed" role="alert">
        <strong>
          <TriangleAlert aria-hidden />
          {failureTitle(clip)}
        </strong>
        <p>{clip.failureReason ?? "The desktop process did not report a reason."}</p>
      </div>
    )}
  </>
);
