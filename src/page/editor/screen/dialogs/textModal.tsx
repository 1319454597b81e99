import { Type } from "lucide-react";
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { TEXT_FONT_FAMILIES } from "#model/captions/fonts.ts";
import { CAPTION_VARIABLES, readCaption } from "#model/captions/variables.ts";
import { firstSecondPlayed } from "#model/editing/outputTime.ts";
import {
  Button,
  Dialog,
  Field,
  FieldError,
  FieldGroup,
  Input,
  Segmented,
  Select,
  SliderField,
  TextArea,
} from "../../../ui/index.ts";
import type { TextStyle } from "../../model/document.ts";
import { addTextElement, type TextElementInput, updateTextElement } from "../../model/elements.ts";
import { MAX_FONT_SIZE, MIN_FONT_SIZE } from "../../model/limits.ts";
import { formatRange } from "../../model/view.ts";
import { drawnCaption } from "../../widgets/drawnCaption.ts";
import { useClip, useDocument, useEdit, useEditor, useStageScene } from "../context.ts";

const TEXT_COLOR_SWATCHES = ["#ffffff", "#0d0d0f", "#ff453a", "#32d74b", "#ffb340"];
const TEXT_BACKGROUND_SWATCHES = [
  "transparent",
  "rgba(0, 0, 0, 0.55)",
  "rgba(0, 0, 0, 0.9)",
  "#ffffff",
  "#ff453a",
];
const FAMILIES = TEXT_FONT_FAMILIES.map((family) => ({ value: family, label: family }));
const WEIGHTS = [
  { value: "normal", label: "Regular", weight: 400 },
  { value: "bold", label: "Bold", weight: 700 },
] as const;

/** Writes a caption or changes one. The document learns of it only on "OK". */
export function TextModal({ initial, editingId }: { initial: TextElementInput; editingId?: string }) {
  const editor = useEditor();
  const clip = useClip();
  const notice = useDocument((state) => state.notice);
  const [refused, setRefused] = useState(false);
  const [draft, setDraft] = useState(initial);
  const textArea = useRef<HTMLTextAreaElement>(null);
  const { content, style } = draft;
  const change = (patch: Partial<TextElementInput>) => setDraft({ ...draft, ...patch });
  const restyle = (patch: Partial<TextStyle>) => change({ style: { ...style, ...patch } });

  const { ratio } = useStageScene();
  const close = () => editor.showDialog(undefined);
  const commit = () => {
    const accepted = editor.document.run((state) =>
      editingId ? updateTextElement(state, editingId, draft) : addTextElement(state, draft),
    );
    if (accepted) close();
    else setRefused(true);
  };
  const insert = (token: string) => {
    const field = textArea.current!;
    const before = content.slice(0, field.selectionStart) + token;
    flushSync(() => change({ content: before + content.slice(field.selectionEnd) }));
    field.focus();
    field.setSelectionRange(before.length, before.length);
  };

  const shownFrom = useEdit(({ segments }) => firstSecondPlayed(segments, draft));
  const reading = readCaption(content, clip, shownFrom) || "Your caption";
  const sample = drawnCaption(reading, style, ratio);
  return (
    <Dialog
      title={editingId ? "Edit text" : "Text element"}
      mark={<Type />}
      label="Text element"
      aside={<span className="ce-time">{formatRange(draft)}</span>}
      className="ce-dialog"
      // Once something was written or chosen, only "Cancel" throws it away: neither Escape nor a press beside the dialog.
      onClose={draft === initial ? close : undefined}
      footer={
        <>
          {refused && notice ? (
            <FieldError className="ce-space">{notice}</FieldError>
          ) : (
            <p className="ce-space ce-note">Drag it around the player once it is added.</p>
          )}
          <Button onClick={close}>Cancel</Button>
          <Button variant="primary" onClick={commit}>
            OK
          </Button>
        </>
      }
    >
      <TextArea
        ref={textArea}
        data-autofocus
        dir="auto"
        aria-label="Caption"
        placeholder="Type your caption…"
        rows={2}
        value={content}
        onChange={(event) => change({ content: event.target.value })}
      />
      <div className="ce-variables">
        <span className="ce-label">Variables</span>
        {Object.entries(CAPTION_VARIABLES).map(
          ([name, { hint }]) =>
            hint && (
              <Button key={name} size="small" hint={hint} onClick={() => insert(`{${name}}`)}>
                {`{${name}}`}
              </Button>
            ),
        )}
      </div>
      <Look style={style} onChange={restyle} />
      <div className="ce-text-measures">
        <SliderField
          label="Size"
          value={style.fontSize}
          min={MIN_FONT_SIZE}
          max={MAX_FONT_SIZE}
          step={0.005}
          format={(size) => `${Math.round(size * 100)}% of frame`}
          onChange={(fontSize) => restyle({ fontSize })}
        />
        <FieldGroup
          label={
            <>
              On screen <output>{formatRange(draft, " – ")}</output>
            </>
          }
        >
          <div className="ce-pairs">
            <SecondsField
              label="start"
              value={initial.startSeconds}
              onChange={(startSeconds) => change({ startSeconds })}
            />
            <SecondsField
              label="end"
              value={initial.endSeconds}
              onChange={(endSeconds) => change({ endSeconds })}
            />
          </div>
        </FieldGroup>
      </div>
      <div className="ce-sample" aria-hidden>
        <span className="ce-caption" style={{ ...sample.look, fontSize: Math.max(14, style.fontSize * 320) }}>
          {sample.text}
        </span>
      </div>
    </Dialog>
  );
}

/** The caption's colours and font. Its size is chosen beside the times. */
function Look({ style, onChange }: { style: TextStyle; onChange(patch: Partial<TextStyle>): void }) {
  return (
    <div className="ce-text-style">
      <Swatches
        label="Text colour"
        colors={TEXT_COLOR_SWATCHES}
        value={style.color}
        onChange={(color) => onChange({ color })}
      />
      <Swatches
        label="Background"
        colors={TEXT_BACKGROUND_SWATCHES}
        value={style.backgroundColor}
        onChange={(backgroundColor) => onChange({ backgroundColor })}
      />
      <Field label="Font">
        {(id) => (
          <Select
            id={id}
            value={style.fontFamily}
            options={FAMILIES}
            onChange={(fontFamily) => onChange({ fontFamily })}
          />
        )}
      </Field>
      <FieldGroup label="Weight">
        <Segmented
          label="Weight"
          value={style.fontWeight}
          options={WEIGHTS}
          onChange={(fontWeight) => onChange({ fontWeight })}
        />
      </FieldGroup>
    </div>
  );
}

function Swatches(props: { label: string; colors: string[]; value: string; onChange(color: string): void }) {
  return (
    <FieldGroup label={props.label}>
      <div className="ce-swatches">
        {props.colors.map((color) => (
          <button
            key={color}
            type="button"
            aria-label={`${props.label} ${color}`}
            aria-pressed={color === props.value}
            style={{ color }}
            onClick={() => props.onChange(color)}
          />
        ))}
      </div>
    </FieldGroup>
  );
}

/** The field keeps its own text, so that it can be emptied on the way to another number. */
function SecondsField({
  label,
  value,
  onChange,
}: {
  label: string;
  value: number;
  onChange(seconds: number): void;
}) {
  const duration = useEdit((state) => state.sourceDurationSeconds);
  return (
    <Field label={label} inline>
      {(id) => (
        <Input
          id={id}
          type="number"
          className="vl-num"
          step={0.1}
          min={0}
          max={duration}
          defaultValue={Math.round(value * 100) / 100}
          onChange={(event) => onChange(Number(event.target.value))}
        />
      )}
    </Field>
  );
}
