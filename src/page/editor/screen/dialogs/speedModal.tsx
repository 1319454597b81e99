import { Gauge } from "lucide-react";
import { useState } from "react";
import { MAX_CUSTOM_SPEED, MIN_CUSTOM_SPEED, segmentOutputSeconds } from "#model/editing/outputTime.ts";
import { Button, Dialog, FieldError, Input } from "../../../ui/index.ts";
import { describeCustomSpeed } from "../../model/plan.ts";
import { setSegmentSpeed } from "../../model/segments.ts";
import { formatTimecode, NOTICEABLE_SECONDS, type SegmentView } from "../../model/view.ts";
import { useEditor, useOutputSeconds } from "../context.ts";
import { Facts } from "../panel/parts.tsx";
import "./dialogs.css";

/** Takes any speed for one segment, and shows what it would make of the clip's length. */
export function SpeedModal({ index, segment }: SegmentView) {
  const editor = useEditor();
  const total = useOutputSeconds();
  const [typed, setTyped] = useState(String(segment.speed));
  const close = () => editor.showDialog(undefined);

  const speed = Number(typed);
  const problem = describeCustomSpeed(speed);
  const seconds = segmentOutputSeconds(problem ? segment : { ...segment, speed });
  const gain = seconds - segmentOutputSeconds(segment);
  const commit = () => {
    if (problem) return;
    close();
    editor.document.run((state) => setSegmentSpeed(state, index, speed));
  };
  const wholeClip = (
    <>
      {formatTimecode(total + gain)}
      {Math.abs(gain) >= NOTICEABLE_SECONDS && (
        <small className={gain < 0 ? "vl-muted" : "ce-gain"}>
          {` ${gain < 0 ? "−" : "+"}${formatTimecode(Math.abs(gain))}`}
        </small>
      )}
    </>
  );

  return (
    <Dialog
      title={`Segment ${index + 1} speed`}
      mark={<Gauge />}
      label={`Speed of segment ${index + 1}`}
      aside={null}
      size="small"
      className="ce-dialog"
      onClose={close}
      footer={
        <>
          <Button onClick={close}>Cancel</Button>
          <Button variant="primary" disabled={problem !== undefined} onClick={commit}>
            Set speed
          </Button>
        </>
      }
    >
      <div className="ce-speed-field">
        <Input
          type="number"
          data-autofocus
          inputMode="decimal"
          aria-label={`Speed of segment ${index + 1}`}
          aria-invalid={problem !== undefined}
          step={0.25}
          min={MIN_CUSTOM_SPEED}
          max={MAX_CUSTOM_SPEED}
          value={typed}
          onFocus={(event) => event.target.select()}
          onChange={(event) => setTyped(event.target.value)}
          onKeyDown={(event) => {
            if (event.key !== "Enter") return;
            event.preventDefault();
            commit();
          }}
        />
        <span aria-hidden>×</span>
      </div>
      <p className="ce-note">
        0.25× is slow motion, 100× the fastest. Below 1× the segment plays longer than it was recorded.
      </p>
      <Facts facts={{ "This segment": formatTimecode(seconds), "Whole clip": wholeClip }} />
      {problem && <FieldError>{problem}</FieldError>}
    </Dialog>
  );
}
