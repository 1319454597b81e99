import { Plus } from "lucide-react";
import { BROADCAST_LIMITS, type BroadcastDocument, broadcastTotals } from "#contract/account/broadcast.ts";
import { Button, Card, ToggleSetting } from "../../ui/index.ts";
import { formatCount } from "../formats.ts";
import { LineField } from "../widgets/formFields.tsx";
import { type BroadcastDraft, emptySectionDraft, moveSection } from "./draft.ts";
import { SectionEditor } from "./sectionEditor.tsx";

interface DraftEditorProps {
  draft: BroadcastDraft;
  document: BroadcastDocument;
  onChange: (change: Partial<BroadcastDraft>) => void;
}

export function DraftEditor({ draft, document, onChange }: DraftEditorProps) {
  const { sections } = draft;
  const { characters, links } = broadcastTotals(document);
  return (
    <>
      <Card title="Message" aria-label="Message">
        <div className="console-stack">
          <LineField
            label="Subject"
            placeholder="What changed in Velmora this week"
            maxLength={BROADCAST_LIMITS.subject}
            value={draft.subject}
            onChange={(subject) => onChange({ subject })}
          />
          <LineField
            label="Preheader"
            placeholder="The line shown under the subject in an inbox"
            maxLength={BROADCAST_LIMITS.preheader}
            value={draft.preheader}
            onChange={(preheader) => onChange({ preheader })}
          />
          <ToggleSetting
            label="Send as a service notice"
            description="A service notice carries no unsubscribe link and reaches accounts that turned marketing email off. Only use it for something a customer cannot opt out of, such as a change to their account or to these terms."
            checked={draft.essential}
            onChange={(essential) => onChange({ essential })}
          />
          <p className="console-note vl-num">
            {formatCount(characters)} of {formatCount(BROADCAST_LIMITS.totalChars)} characters,{" "}
            {formatCount(links)} of {formatCount(BROADCAST_LIMITS.links)} links.
          </p>
        </div>
      </Card>
      {sections.map((section, index) => (
        <SectionEditor
          key={section.id}
          section={section}
          index={index}
          count={sections.length}
          onChange={(change) => onChange({ sections: sections.with(index, { ...section, ...change }) })}
          onMove={(step) => onChange({ sections: moveSection(sections, index, step) })}
          onRemove={() => onChange({ sections: sections.toSpliced(index, 1) })}
        />
      ))}
      <div className="console-row">
        <Button
          icon={<Plus />}
          disabled={sections.length >= BROADCAST_LIMITS.sections}
          onClick={() => onChange({ sections: [...sections, emptySectionDraft()] })}
        >
          Add a section
        </Button>
        <p className="console-note">
          {sections.length} of {BROADCAST_LIMITS.sections} sections.
        </p>
      </div>
    </>
  );
}
