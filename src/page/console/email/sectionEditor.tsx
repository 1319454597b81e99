/*
 * Draws one section of the message as a card of fields, with buttons to move or remove it. It
 * keeps no state: the values come from `section`, and each edit goes up through `onChange` as a
 * patch holding the one field that changed, for the parent to merge. Moving and removing are
 * likewise only asked for, since the order and number of sections belong to the parent.
 */
import { BROADCAST_LIMITS } from "#contract/account/broadcast.ts";
import { Button, Card } from "../../ui/index.ts";
import { LineField } from "../widgets/formFields.tsx";
import type { SectionDraft } from "./draft.ts";
import { RichText } from "./richText.tsx";

interface SectionEditorProps {
  section: SectionDraft;
  index: number;
  /**
   * The number of sections in the message. With a count of 1 and index 0, all three buttons are
   * disabled, so the last section cannot be removed here.
   */
  count: number;
  onChange: (change: Partial<SectionDraft>) => void;
  onMove: (step: -1 | 1) => void;
  onRemove: () => void;
}

export function SectionEditor({ section, index, count, onChange, onMove, onRemove }: SectionEditorProps) {
  // Counted from 1 for the reader: index 0 gives "Section 1". The name follows the position, so a
  // moved section is renamed.
  const name = `Section ${index + 1}`;
  // Ties a text field to its key: `bind("notice")` gives the current notice and a handler that
  // sends `{ notice: text }`. The body is left out because it goes through `RichText`.
  const bind = (key: Exclude<keyof SectionDraft, "body">) => ({
    value: section[key],
    onChange: (text: string) => onChange({ [key]: text }),
  });
  return (
    <Card
      title={name}
      aria-label={name}
      actions={
        <>
          <Button size="small" variant="ghost" disabled={index === 0} onClick={() => onMove(-1)}>
            Move up
          </Button>
          <Button size="small" variant="ghost" disabled={index === count - 1} onClick={() => onMove(1)}>
            Move down
          </Button>
          <Button
            size="small"
            variant="danger"
            disabled={count === 1}
            // The second press of a double click would remove the section that has moved up into this one's place.
            onClick={({ detail }) => detail < 2 && onRemove()}
          >
            Remove
          </Button>
        </>
      }
    >
      <div className="console-stack">
        <LineField
          label="Heading"
          placeholder="Optional"
          maxLength={BROADCAST_LIMITS.sectionHeading}
          {...bind("heading")}
        />
        <RichText label={`${name} body`} value={section.body} onChange={(body) => onChange({ body })} />
        <LineField
          label="Notice"
          placeholder="Optional. Set apart from the rest of the section."
          {...bind("notice")}
        />
        <div className="email-pair">
          <LineField
            label="Button label"
            placeholder="Optional"
            maxLength={BROADCAST_LIMITS.buttonLabel}
            {...bind("buttonLabel")}
          />
          <LineField
            label="Button link"
            placeholder="https://velmora.app/…"
            spellCheck={false}
            {...bind("buttonUrl")}
          />
        </div>
      </div>
    </Card>
  );
}
