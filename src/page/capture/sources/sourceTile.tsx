/*
 * Draws one capture source as a pressable tile with its picture, badges, names and technical
 * facts. The picture and any thumbnail error are read from the store under the source's id, while
 * the selection belongs to the parent, which is told of a press.
 */
import { Check, Monitor } from "lucide-react";
import type { CaptureSource } from "#contract/capture.ts";
import { isTradingViewWindow } from "#model/captureSource.ts";
import { useVelmoraStore } from "../../store/index.ts";
import { Badge, classes } from "../../ui/index.ts";
import { type ScreenAccess, sizeLabel } from "./sourceChoice.ts";

/** A space of no width: a long id goes on in the next line at one of its dots. */
const MAY_BREAK = "\u200b";

interface SourceTileProps {
  source: CaptureSource;
  access: ScreenAccess;
  selected: boolean;
  /**
   * Called for a source that is not capturable as well: its tile is dimmed but not disabled, and
   * it is the dialog that refuses the start.
   */
  onSelect: (source: CaptureSource) => void;
}

/** A window or display as it looks right now. */
export function SourceTile({ source, access, selected, onSelect }: SourceTileProps) {
  // Undefined as long as the store has no picture for this id; the monitor icon then takes its
  // place.
  const picture = useVelmoraStore((state) => state.thumbnails[source.id]);
  const problem = useVelmoraStore((state) => state.thumbnailErrors[source.id]);
  // A missing id or size gets a placeholder, while a missing display is dropped when the facts are
  // joined. The display is compared with undefined, so number 0 still reads "display 0".
  const facts = [
    `id ${source.nativeWindowId ?? "—"}`,
    sizeLabel(source) ?? "size not reported",
    source.displayId === undefined ? undefined : `display ${source.displayId}`,
    source.discovery,
  ];
  return (
    <button
      type="button"
      aria-pressed={selected}
      className={classes("source-tile", !source.isCapturable && "source-tile--dimmed")}
      onClick={() => onSelect(source)}
    >
      <span className="source-picture">
        {picture ? <img src={picture} alt={`Current contents of ${source.name}`} /> : <Monitor aria-hidden />}
        <span className="source-badges">
          {isTradingViewWindow(source) ? (
            <Badge solid tone="success">
              TradingView
            </Badge>
          ) : (
            <span />
          )}
          {source.isCapturable ? (
            <Badge solid>{availability(source, access)}</Badge>
          ) : (
            <Badge solid tone="destructive">
              Not capturable
            </Badge>
          )}
        </span>
      </span>
      <span className="source-title">
        <strong className="vl-truncate">{source.appName ?? "Unknown app"}</strong>
        {selected && (
          <Badge tone="info">
            <Check size={12} aria-hidden /> Selected
          </Badge>
        )}
      </span>
      <span className="source-name" dir="auto" title={source.name}>
        {source.name}
      </span>
      <span className="source-facts">
        <code>{source.bundleId?.replaceAll(".", `.${MAY_BREAK}`) ?? "bundle id not reported"}</code>
        <span className="vl-num">{facts.filter(Boolean).join(" · ")}</span>
        {problem && <span>Thumbnail failed: {problem}</span>}
      </span>
    </button>
  );
}

/**
 * Badge text for a capturable source. Ready access gives its kind, "window" or "screen"; any state
 * other than that and a pending restart gives "metadata only".
 */
function availability(source: CaptureSource, access: ScreenAccess): string {
  if (access === "restart-pending") return "restart required";
  return access === "ready" ? source.kind : "metadata only";
}
