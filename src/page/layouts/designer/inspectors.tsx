import { ArrowDown, ArrowUp, Copy, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import type { CaptureRegion } from "#model/captureRegion.ts";
import type { ClipRecord } from "#model/clip.ts";
import { FULL_SOURCE } from "#model/geometry.ts";
import {
  type ClipLayout,
  isMediaKind,
  type LayoutElement,
  type LayoutElementKind,
} from "#model/layouts/layout.ts";
import { cropInWindow } from "#model/layouts/layoutInWindow.ts";
import { layoutTextAt, layoutTextLook, layoutValueAt } from "#model/layouts/layoutText.ts";
import { EM_DASH } from "#model/tradeFigures.ts";
import { chartSizesOf } from "#model/windowSizes.ts";
import { canvasSize, NEW_LAYOUT_BACKGROUND } from "../../logic/layoutDocument.ts";
import { clampRect, MIN_ELEMENT_SIZE, moveInside } from "../../logic/layoutGeometry.ts";
import {
  FIT_OPTIONS,
  LAYOUT_ASPECT_LABELS,
  LAYOUT_ELEMENT_LABELS,
  NEVER_READ,
} from "../../logic/layoutTables.ts";
import { useVelmoraStore } from "../../store/index.ts";
import {
  Button,
  Field,
  FieldGroup,
  IconButton,
  Input,
  RectFields,
  Segmented,
  Select,
  SliderField,
  TextArea,
} from "../../ui/index.ts";
import { ColorField } from "./colorField.tsx";
import type { Designer, ElementPatch, Restack } from "./useDesigner.ts";

export function CanvasInspector({ layout, designer }: { layout: ClipLayout; designer: Designer }) {
  const { width, height } = canvasSize(layout.aspect);
  return (
    <>
      <h2 className="vl-sticky-head">Canvas</h2>
      <FieldGroup label="Aspect">
        <span className="vl-num">
          {LAYOUT_ASPECT_LABELS[layout.aspect]} · {width}×{height}
        </span>
      </FieldGroup>
      <ColorField
        label="Background"
        value={layout.background}
        fallback={NEW_LAYOUT_BACKGROUND}
        onChange={(background = NEW_LAYOUT_BACKGROUND, goesOn) =>
          designer.apply({ ...layout, background }, !goesOn)
        }
      />
      <p className="vl-muted">Select an element on the canvas to edit its crop, type and colours.</p>
    </>
  );
}

interface ElementInspectorProps {
  element: LayoutElement;
  layout: ClipLayout;
  clip: ClipRecord | undefined;
  atSeconds: number;
  designer: Designer;
}

const STACKING: [move: Restack, label: string, icon?: ReactNode][] = [
  ["forward", "Forward", <ArrowUp key="up" />],
  ["backward", "Back", <ArrowDown key="down" />],
  ["front", "To front"],
  ["back", "To back"],
];

export function ElementInspector({ element, layout, clip, atSeconds, designer }: ElementInspectorProps) {
  const { id, kind, rect } = element;
  const change = (patch: ElementPatch, recorded?: boolean) => designer.updateElement(id, patch, recorded);
  return (
    <>
      <header>
        <h2>{LAYOUT_ELEMENT_LABELS[kind]}</h2>
        <IconButton size="small" label="Duplicate element" onClick={() => designer.duplicateElement(id)}>
          <Copy />
        </IconButton>
        <IconButton size="small" label="Remove element" onClick={() => designer.removeElement(id)}>
          <Trash2 />
        </IconButton>
      </header>
      <p className="vl-muted">
        <ElementNote element={element} clip={clip} atSeconds={atSeconds} />
      </p>
      <Group title="Position & size">
        <RectFields
          labels={["X", "Y", "Width", "Height"]}
          rect={rect}
          smallest={MIN_ELEMENT_SIZE}
          onChange={(next) => change({ rect: clampRect(next) })}
        />
      </Group>
      <Group title="Stacking">
        <div className="designer-stacking">
          {STACKING.map(([move, label, icon]) => (
            <Button key={move} size="small" icon={icon} onClick={() => designer.reorder(id, move)}>
              {label}
            </Button>
          ))}
        </div>
        <Checkbox
          label="Hide this element when rendering"
          checked={element.hidden === true}
          onChange={(hidden) => change({ hidden: hidden || undefined })}
        />
      </Group>
      {isMediaKind(kind) ? (
        <FramingFields element={element} clip={clip} change={change} />
      ) : (
        <TypeFields element={element} layout={layout} isBlank={designer.selectedIsBlank} change={change} />
      )}
    </>
  );
}

const NOT_YET: Partial<Record<LayoutElementKind, string>> = {
  unrealizedPnl: "The first P&L reading of this trade comes later than the current position.",
  elapsed: "The entry of this trade comes later than the current position.",
};

function ElementNote({
  element,
  clip,
  atSeconds,
}: Pick<ElementInspectorProps, "element" | "clip" | "atSeconds">) {
  switch (element.kind) {
    case "text":
      return "Free text. It is drawn exactly as typed.";
    case "chart":
      return "The recorded TradingView window, untouched. Crop and fit only change how it is framed.";
    case "webcam":
      return "The camera recorded alongside the trade, when one was captured.";
  }
  if (!clip) return "No clip is in context, so nothing real can be shown here.";
  const value = layoutValueAt(element, clip, atSeconds);
  if (value === undefined) return NOT_YET[element.kind];
  if (value === EM_DASH) return NEVER_READ[element.kind] ?? "Nothing observed for this field yet.";
  return (
    <>
      Renders{" "}
      <strong>
        <code>{layoutTextAt(element, clip, atSeconds)}</code>
      </strong>{" "}
      for the clip in context.
    </>
  );
}

interface FieldsProps {
  element: LayoutElement;
  change: (patch: ElementPatch, recorded?: boolean) => void;
}

const SMALLEST_CROP = 0.05;

/**
 * A chart's crop is shown as the clip in context has it, and kept with the size of its chart. Where there is not one such
 * size, it stays as it was framed, at first in the largest chart: in smaller ones it leaves out as many points.
 */
function FramingFields({ element, clip, change }: FieldsProps & Pick<ElementInspectorProps, "clip">) {
  const newest = useVelmoraStore((state) => state.boot?.clips.find(({ windowSizes }) => windowSizes));
  const { kind, fit = "cover", crop = FULL_SOURCE as CaptureRegion, cornerRadius = 0 } = element;
  const sizes = chartSizesOf(clip ?? newest ?? {}).toSorted((a, b) => b.width - a.width);
  const shownIn = sizes.length === 1 ? clip : undefined;
  const framedIn = shownIn ? sizes[0] : (crop.framedIn ?? sizes[0]);
  return (
    <Group title="Source framing">
      <Field label="Fit">
        {(field) => (
          <Select
            id={field}
            value={fit}
            options={FIT_OPTIONS}
            onChange={(chosen) => change({ fit: chosen })}
          />
        )}
      </Field>
      <RectFields
        labels={["Crop X", "Crop Y", "Crop W", "Crop H"]}
        rect={shownIn ? cropInWindow(crop, shownIn) : crop}
        smallest={SMALLEST_CROP}
        onChange={(next) =>
          change({ crop: { ...moveInside(next, SMALLEST_CROP), ...(kind === "chart" && { framedIn }) } })
        }
      />
      <Button size="small" onClick={() => change({ crop: { ...FULL_SOURCE } })}>
        Reset crop to the full frame
      </Button>
      <SliderField
        label="Corner radius"
        value={cornerRadius}
        min={0}
        max={0.5}
        step={0.01}
        format={(value) => (value >= 0.5 ? "Circle" : `${Math.round(value * 100)}%`)}
        onChange={(value) => change({ cornerRadius: value }, false)}
      />
    </Group>
  );
}

const ALIGNMENTS = [
  { value: "left", label: "Left" },
  { value: "center", label: "Center" },
  { value: "right", label: "Right" },
] as const;

interface TypeFieldsProps extends FieldsProps {
  layout: ClipLayout;
  isBlank: boolean;
}

const takeFocus = (field: HTMLElement | null) => field?.focus();

function TypeFields({ element, layout, isBlank, change }: TypeFieldsProps) {
  const { height } = canvasSize(layout.aspect);
  const { kind, text = "", color, background } = element;
  const { fontSize, align, bold } = layoutTextLook(element);
  return (
    <Group title="Type">
      {kind === "text" && (
        <Field label="Text">
          {(field) => (
            <TextArea
              ref={isBlank ? takeFocus : undefined}
              id={field}
              rows={3}
              value={text}
              placeholder="Type the words this element should show"
              onChange={(event) => change({ text: event.target.value }, false)}
            />
          )}
        </Field>
      )}
      <Field label="Caption" hint="Drawn before the value. Leave empty for none.">
        {(field) => (
          <Input
            id={field}
            value={element.label ?? ""}
            placeholder="No caption"
            onChange={(event) => change({ label: event.target.value }, false)}
          />
        )}
      </Field>
      <SliderField
        label="Font size"
        value={fontSize}
        min={0.012}
        max={0.24}
        step={0.002}
        format={(value) => `${Math.round(value * height)}px of ${height}`}
        onChange={(value) => change({ fontSize: value }, false)}
      />
      <FieldGroup label="Alignment">
        <Segmented
          label="Alignment"
          value={align}
          options={ALIGNMENTS}
          onChange={(side) => change({ align: side })}
        />
      </FieldGroup>
      <Checkbox label="Bold" checked={bold} onChange={(checked) => change({ bold: checked || undefined })} />
      <ColorField
        label="Colour"
        value={color}
        fallback="#f2f5f7"
        clearable
        onChange={(next) => change({ color: next }, false)}
      />
      <ColorField
        label="Background"
        value={background}
        fallback="#000000"
        clearable
        onChange={(next) => change({ background: next }, false)}
      />
    </Group>
  );
}

interface CheckboxProps {
  label: string;
  checked: boolean;
  onChange: (checked: boolean) => void;
}

const Checkbox = ({ label, checked, onChange }: CheckboxProps) => (
  <label className="designer-check">
    <input type="checkbox" checked={checked} onChange={({ target }) => onChange(target.checked)} />
    {label}
  </label>
);

const Group = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="designer-group">
    <h3>{title}</h3>
    {children}
  </section>
);
