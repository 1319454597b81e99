import { isEstimated } from "#model/positionResult.ts";
import { seenMarkers } from "#model/seenMarkers.ts";
import { Alert } from "../../../ui/index.ts";
import { formatTimecode } from "../../model/view.ts";
import { useClip } from "../context.ts";
import { Facts, Section } from "./parts.tsx";
import { tradeFacts } from "./tradeFacts.ts";

export function InformationTab() {
  const clip = useClip();
  const markers = seenMarkers(clip);
  return (
    <>
      <Section title="What Velmora observed">
        <Facts facts={tradeFacts(clip)} accent="side" />
        {isEstimated(clip) && (
          <Alert>
            The result is estimated: what the position or a part of it had made could not be read right before
            it was closed.
          </Alert>
        )}
      </Section>
      <Section title="Events" aside={markers.length}>
        {markers.length > 0 ? (
          <ul className="ce-events">
            {markers.map((marker) => (
              <li key={marker.id}>
                <i className="ce-marker" data-type={marker.type} />
                <span className="vl-truncate">{marker.label}</span>
                <span className="ce-time">{formatTimecode(marker.offsetSeconds)}</span>
              </li>
            ))}
          </ul>
        ) : (
          <p className="ce-note">No moments were detected in this recording, so there is nothing to list.</p>
        )}
        {clip.hasGaps && (
          <Alert tone="warning">
            The retained media has a gap, so the export will jump where a segment is missing.
          </Alert>
        )}
        {clip.failureReason && <Alert tone="warning">{clip.failureReason}</Alert>}
        <p className="ce-note">
          {
            "Detection ran on the recording, not the export. Variables in a caption — {symbol}, {side} — resolve from these values, and anything never observed is written as an em dash rather than guessed."
          }
        </p>
      </Section>
    </>
  );
}
