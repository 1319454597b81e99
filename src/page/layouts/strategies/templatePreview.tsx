/*
 * Asks the export's own placement model where the chart goes for a strategy, then draws the
 * abstract chart in that place, so the preview follows the model's numbers and needs no drawing
 * per strategy.
 */
import { Check } from "lucide-react";
import type { ClipTemplate } from "#model/clip.ts";
import { chartIn } from "#model/exporting/chartPlace.ts";
import { boxStyle } from "../../logic/boxStyle.ts";
import { templateDetails } from "../../logic/templates.ts";
import { ChartFrame } from "./chartFrame.tsx";
import "./templatePreview.css";

const RECORDED_RATIO = 16 / 9;

/** The shape that a strategy gives to a recorded screen, and the part of the chart that it shows. */
export function TemplatePreview({ template, active }: { template: ClipTemplate; active: boolean }) {
  // Both boxes are fractions: a `source` with x 0.25 and width 0.5 shows chart units 80 to 240 of
  // 320, while `destination` becomes percentages of the canvas.
  const { canvasRatio, source, destination } = chartIn({ template }, RECORDED_RATIO);
  // Each template needs an entry in `templateDetails`; without one this destructuring throws.
  const { label } = templateDetails.find(({ id }) => id === template)!;
  return (
    <figure className="mock" aria-label={`How ${label} frames a chart, no trade data`}>
      <div className="mock-canvas" style={{ aspectRatio: canvasRatio }}>
        <div className="mock-chart" style={boxStyle(destination)}>
          <ChartFrame shown={source} />
        </div>
      </div>
      {active && (
        <span className="mock-selected">
          <Check aria-hidden />
          Selected
        </span>
      )}
    </figure>
  );
}
