import { useMemo } from "react";
import { formatShortTimecode } from "#model/tradeFigures.ts";
import { formatPnl } from "../../../logic/formats.ts";
import { buildPnlCurve, fitChip, formatTimecode, placeMarkers } from "../../model/view.ts";
import { useClip, useEdit } from "../context.ts";

const LANE_PX = 21;
const CURVE_ROOM_PX = 34;

function usePlacedMarkers() {
  const duration = useEdit((state) => state.sourceDurationSeconds);
  const segments = useEdit((state) => state.segments);
  return placeMarkers(useClip().markers, duration, segments);
}

/** What the recording itself held, on its own axis: the trade's moments and its P&L. */
export function SourceBand() {
  const { pnlTimeline, pnlUnit } = useClip();
  const duration = useEdit((state) => state.sourceDurationSeconds);
  const markers = usePlacedMarkers();
  const curve = useMemo(() => buildPnlCurve(pnlTimeline, duration), [pnlTimeline, duration]);
  const lanes = Math.max(-1, ...markers.map(({ lane }) => lane)) + 1;
  return (
    <div className="ce-rows ce-source">
      <h3>Source recording</h3>
      <div>
        <div className="ce-band" style={{ height: lanes * LANE_PX + CURVE_ROOM_PX }}>
          {markers.map((marker) => {
            const { id, type, label, offsetSeconds, percent, lane, kept } = marker;
            const { flipped, roomPercent } = fitChip(marker, markers);
            return (
              <span
                key={id}
                className="ce-chip"
                title={`${label} at ${formatTimecode(offsetSeconds)}${kept ? "" : " — this moment is cut out of the export"}`}
                data-cut={!kept || undefined}
                data-flipped={flipped || undefined}
                style={{
                  left: `${percent}%`,
                  top: lane * LANE_PX,
                  maxWidth: `min(240px, ${roomPercent}% - 2px)`,
                }}
              >
                <i className="ce-marker" data-type={type} />
                <span className="vl-truncate">{label}</span>
              </span>
            );
          })}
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
          {curve && `${formatPnl(curve.max, pnlUnit)} peak · ${formatPnl(curve.min, pnlUnit)} low`}
          <span>{formatShortTimecode(duration)}</span>
        </p>
      </div>
    </div>
  );
}

/** The moments that the cut keeps, where they play. */
export function RulerMarkers() {
  return usePlacedMarkers().map(
    (marker) =>
      marker.outputPercent !== undefined && (
        <i
          key={marker.id}
          className="ce-marker"
          title={marker.label}
          data-type={marker.type}
          style={{ left: `${marker.outputPercent}%` }}
        />
      ),
  );
}
