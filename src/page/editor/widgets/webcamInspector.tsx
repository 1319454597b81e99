import { FULL_SOURCE, type WebcamPlacement } from "#model/geometry.ts";
import { FIT_OPTIONS } from "../../logic/layoutTables.ts";
import { Button, Field, RectFields, Select, SliderField } from "../../ui/index.ts";

const shapeLabel = (radius: number) =>
  radius >= 0.5 ? "Circle" : radius <= 0 ? "Square" : `${Math.round(radius * 100)}%`;

export interface WebcamInspectorProps {
  placement: Required<WebcamPlacement>;
  onChange(change: Partial<WebcamPlacement>): void;
  /** `onSlide` hears of each move of a slider, `onSettle` of its end. */
  onSlide(change: Partial<WebcamPlacement>): void;
  onSettle(): void;
}

export function WebcamInspector({ placement, onChange, onSlide, onSettle }: WebcamInspectorProps) {
  return (
    <>
      <fieldset className="ce-group">
        <legend>Position and size</legend>
        <RectFields
          labels={["X", "Y", "Width", "Height"]}
          rect={placement.frame}
          smallest={0.02}
          onChange={(frame) => onChange({ frame })}
        />
      </fieldset>
      <fieldset className="ce-group">
        <legend>Source framing</legend>
        <Field label="Fit">
          {(id) => (
            <Select
              id={id}
              value={placement.fit}
              options={FIT_OPTIONS}
              onChange={(fit) => onChange({ fit })}
            />
          )}
        </Field>
        <RectFields
          labels={["Crop X", "Crop Y", "Crop W", "Crop H"]}
          rect={placement.source}
          smallest={0.05}
          onChange={(source) => onChange({ source })}
        />
        <Button size="small" onClick={() => onChange({ source: FULL_SOURCE })}>
          Reset crop to the full frame
        </Button>
        <SliderField
          label="Shape"
          value={placement.cornerRadius}
          min={0}
          max={0.5}
          step={0.01}
          format={shapeLabel}
          onChange={(cornerRadius) => onSlide({ cornerRadius })}
          onSettle={onSettle}
        />
      </fieldset>
    </>
  );
}
