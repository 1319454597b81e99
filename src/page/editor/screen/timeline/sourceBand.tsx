/*
 * Draws the recording on its own time axis, with marker chips stacked in lanes above the P&L
 * curve. Both are placed by the source duration, so cutting or speeding up segments doesn't move
 * them. The segments matter only to the markers, which are flagged when their moment is cut from
 * the export.
 */
import { useMemo } from "react";
import { seenMarkers } from "#model/seenMarkers.ts";
import { formatShortTimecode } from "#model/tradeFigures.ts";
import { formatPnl } from "../../../logic/formats.ts";
import { buildPnlCurve, formatTimecode, placeMarkers } from "../../model/view.ts";
import { useClip, useEdit } from "../context.ts";

const LANE_PX = 21;
/**
 * Added below the marker lanes, so the band keeps this height even when there are no markers.
 */
const CURVE_ROOM_PX = 34;

/** What the recording itself held, on its own axis: the trade's moments and its P&L. */
export function SourceBand() {
  const clip = useClip();
  const { pnlTimeline } = clip;
  const duration = useEdit((state) => state.sourceDurationSeconds);
  // A chip at 95% has 5cqw of room to its right. If it is 8cqw wide, its translate is -3cqw; if it
  // is narrower than the room, min picks 0px and it stays at its moment.
  const markers = placeMarkers(
    seenMarkers(clip),
    duration,
    useEdit((state) => state.segments),
  );
  // Depends on the P&L and the duration alone, so edits to the segments don't rebuild the curve.
  const curve = useMemo(() => buildPnlCurve(pnlTimeline, duration), [pnlTimeline, duration]);
  const { extremes } = curve ?? {};
  // Lanes count from 0, so the highest one plus 1 is their number: lanes 0 to 2 give 3 and a band
  // of 3 × 21 + 34 = 97 pixels. The -1 makes an empty list give 0 lanes, where Math.max alone
  // would give -Infinity.
  const lanes = Math.max(-1, ...markers.map(({ lane }) => lane)) + 1;
  return (
    <div className="ce-rows ce-source">
      <h3>Source recording</h3>
      <div>
        <div className="ce-band" style={{ height: lanes * LANE_PX + CURVE_ROOM_PX }}>
          {markers.map(({ id, type, label, offsetSeconds, percent, lane, kept }) => (
            <span
              key={id}
              className="ce-chip"
              title={`${label} at ${formatTimecode(offsetSeconds)}${kept ? "" : " — this moment is cut out of the export"}`}
              data-cut={!kept || undefined}
              style={{
                left: `${percent}%`,
                top: lane * LANE_PX,
                // Near the right edge the chip moves to the left, or its label would be cut off.
                translate: `min(0px, ${100 - percent}cqw - 100%)`,
              }}
            >
              <i className="ce-marker" data-type={type} />
              <span className="vl-truncate">{label}</span>
            </span>
          ))}
          {curve ? (
            <svg viewBox="0 0 100 100" preserveAspectRatio="none" aria-hidden="true">
              {curve.zeroPercent !== undefined && (
                <line x2={100} y1={curve.zeroPercent} y2={curve.zeroPercent} />
              )}
              <polyline points={curve.points} />
            </svg>
          ) : (
            <p className="ce-note">No P&L was read off the chart for this clip, so no curve is drawn.</p>
          )}
        </div>
        <p className="ce-band-axis">
          <span>0:00</span>
          {extremes &&
            `${formatPnl(extremes.max, extremes.unit)} peak · ${formatPnl(extremes.min, extremes.unit)} low`}
          <span>{formatShortTimecode(duration)}</span>
        </p>
      </div>
    </div>
  );
}
