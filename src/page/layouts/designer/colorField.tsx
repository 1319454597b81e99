import { X } from "lucide-react";
import { useRef, useState } from "react";
import { Button, FieldGroup, Input } from "../../ui/index.ts";

export interface ColorFieldProps {
  label: string;
  value: string | undefined;
  /** What the swatch shows when the value is no hexadecimal colour. */
  fallback: string;
  clearable?: boolean;
  /** `goesOn` is set for all colours but the first while the system's colour picker stays open. */
  onChange: (value: string | undefined, goesOn?: boolean) => void;
}

export function ColorField({ label, value, fallback, clearable = false, onChange }: ColorFieldProps) {
  /** Shown while the user types: an emptied field may be given its default at once, which must not appear in it. */
  const [typed, setTyped] = useState<string>();
  const isPicking = useRef(false);
  return (
    <FieldGroup label={label}>
      <div className="designer-color">
        <input
          type="color"
          aria-label={label}
          value={toHex(value) ?? fallback}
          onClick={() => {
            isPicking.current = false;
          }}
          onChange={(event) => {
            onChange(event.target.value, isPicking.current);
            isPicking.current = true;
          }}
        />
        <Input
          aria-label={`${label} text`}
          value={typed ?? value ?? ""}
          placeholder={clearable ? "None" : fallback}
          onChange={({ target }) => {
            const text = target.value.trim();
            setTyped(text);
            onChange(text || undefined);
          }}
          onBlur={() => setTyped(undefined)}
        />
        {clearable && value && (
          <Button size="small" icon={<X />} hint="Remove this colour" onClick={() => onChange(undefined)}>
            Clear
          </Button>
        )}
      </div>
    </FieldGroup>
  );
}

/** Six digits, as the system's colour picker wants them; nothing for colour names and other forms. */
export function toHex(value: string | undefined): string | undefined {
  const text = value?.trim() ?? "";
  if (/^#[0-9a-f]{6}$/i.test(text)) return text;
  if (/^#[0-9a-f]{3}$/i.test(text)) return text.replace(/[0-9a-f]/gi, "$&$&");
  return;
}
