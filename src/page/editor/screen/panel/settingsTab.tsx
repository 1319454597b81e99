import { LayoutTemplate } from "lucide-react";
import { EXPORT_ASPECTS, type ExportAspect } from "#model/clip.ts";
import { MAX_CUSTOM_SPEED } from "#model/editing/outputTime.ts";
import { CLIP_EXPORT_ASPECT_LABELS, CLIP_EXPORT_CANVAS } from "#model/exporting/exportCanvas.ts";
import { EM_DASH } from "#model/tradeFigures.ts";
import { templateDetails } from "../../../logic/templates.ts";
import { SliderField } from "../../../ui/index.ts";
import { removedSeconds } from "../../model/plan.ts";
import { setAspect, setSegmentSpeed, setStrategy } from "../../model/segments.ts";
import {
  formatTimecode,
  NOTICEABLE_SECONDS,
  SEGMENT_KIND_LABELS,
  selectedSegmentView,
} from "../../model/view.ts";
import { useEdit, useEditor, useOutputSeconds, useSelectedLayout } from "../context.ts";
import { Choice, Facts, Section } from "./parts.tsx";

const ASPECT_NOTES: Record<ExportAspect, string> = {
  "9:16": "1080 × 1920 · Reels, Shorts, TikTok",
  "4:5": "1080 × 1350 · Instagram feed",
  "1:1": "1080 × 1080 · square post",
  "16:9": "1920 × 1080 · desktop and YouTube",
  original: "Exports at whatever size was recorded",
};

export function SettingsTab() {
  const hasCamera = useEdit((state) => state.hasWebcamRecording);
  return (
    <>
      <Shapes />
      <PlanFigures />
      <SelectedSegment />
      <Strategies />
      {hasCamera && (
        <Section title="Camera">
          <p className="ce-note">
            The camera's rectangle on screen is set on the player and under Elements, not here.
          </p>
        </Section>
      )}
    </>
  );
}

function Shapes() {
  const { document } = useEditor();
  const strategy = useEdit((state) => state.template);
  const current =
    useEdit(({ aspect }) => aspect) ?? templateDetails.find(({ id }) => id === strategy)!.format;
  const layout = useSelectedLayout();
  return (
    <Section title="Aspect ratio">
      {layout && (
        <p className="ce-note">
          Canvas set by {layout.name}. Choose Original composition in Layouts to change the aspect ratio.
        </p>
      )}
      {EXPORT_ASPECTS.map((aspect) => (
        <Choice
          key={aspect}
          mark={<ShapeGlyph aspect={aspect} />}
          label={CLIP_EXPORT_ASPECT_LABELS[aspect]}
          detail={ASPECT_NOTES[aspect]}
          on={aspect === current}
          disabled={layout !== undefined}
          onClick={() => document.run((state) => setAspect(state, aspect))}
        />
      ))}
    </Section>
  );
}

const GLYPH_PX = 22;

function ShapeGlyph({ aspect }: { aspect: ExportAspect }) {
  const { width, height } = CLIP_EXPORT_CANVAS[aspect === "original" ? "16:9" : aspect];
  const scale = GLYPH_PX / Math.max(width, height);
  const borderStyle = aspect === "original" ? "dashed" : "solid";
  return <i className="ce-shape" style={{ width: width * scale, height: height * scale, borderStyle }} />;
}

function PlanFigures() {
  const segments = useEdit((state) => state.segments);
  const sourceDurationSeconds = useEdit((state) => state.sourceDurationSeconds);
  const removed = removedSeconds({ segments, sourceDurationSeconds });
  const facts = {
    Segments: segments.length,
    Recording: formatTimecode(sourceDurationSeconds),
    "Cut out": removed > NOTICEABLE_SECONDS ? formatTimecode(removed) : EM_DASH,
    "Exports as": formatTimecode(useOutputSeconds()),
  };
  return (
    <Section title="Edit plan">
      <Facts tiles facts={facts} accent="Exports as" />
    </Section>
  );
}

function SelectedSegment() {
  const { document } = useEditor();
  const count = useEdit((state) => state.segments.length);
  const view = useEdit(selectedSegmentView);
  if (!view) {
    return (
      <Section title="Selected segment" aside={EM_DASH}>
        <p className="ce-note">
          Select a segment in the timeline to see where it came from and how fast it plays.
        </p>
      </Section>
    );
  }
  const { index, segment } = view;
  const facts = {
    "source in": formatTimecode(segment.start),
    "source out": formatTimecode(segment.end),
    "plays for": formatTimecode(view.outputSeconds),
    "detected as": SEGMENT_KIND_LABELS[segment.kind],
    "lands at": `${formatTimecode(view.outputStart)} in the export`,
  };
  return (
    <Section title="Selected segment" aside={`${index + 1} / ${count}`}>
      <Facts facts={facts} accent="detected as" />
      {/* Counted from 0, so that whole and half speeds are stops; 0 itself becomes the slowest speed. */}
      <SliderField
        label="speed"
        value={segment.speed < 0.5 ? 0 : segment.speed}
        min={0}
        max={MAX_CUSTOM_SPEED}
        step={0.5}
        format={() => `${segment.speed}x`}
        onChange={(speed) => document.live((state) => setSegmentSpeed(state, index, speed))}
        onSettle={() => document.settle()}
      />
    </Section>
  );
}

function Strategies() {
  const { document } = useEditor();
  const current = useEdit((state) => state.template);
  return (
    <Section title="Editing strategy">
      <p className="ce-note">
        The strategy sets shape and framing when this clip is exported without a layout.
      </p>
      {templateDetails.map(({ id, label, format, eyebrow }) => (
        <Choice
          key={id}
          mark={<LayoutTemplate />}
          label={label}
          detail={`${format} · ${eyebrow}`}
          on={id === current}
          onClick={() => document.run((state) => setStrategy(state, id))}
        />
      ))}
    </Section>
  );
}
