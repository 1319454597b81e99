import { useEffect, useMemo, useState } from "react";
import type { BroadcastPreview, RecipientResolution } from "#contract/account/staffAnswers.ts";
import { Alert, PillTabs, tabPanelProps } from "../../ui/index.ts";
import { leaveMessage, useComposerStore } from "./composerStore.ts";
import { validateDocument } from "./documentIssues.ts";
import { draftToDocument } from "./draft.ts";
import { DraftEditor } from "./draftEditor.tsx";
import { EmailHistory } from "./emailHistory.tsx";
import { EmailPreview } from "./emailPreview.tsx";
import { parseRecipientEntries, sortRecipients } from "./recipients.ts";
import { Recipients } from "./recipientsPanel.tsx";
import { Sending } from "./sending.tsx";
import { useRequest } from "./useRequest.ts";
import "./email.css";

const VIEWS = [
  { id: "compose", label: "Compose" },
  { id: "history", label: "History" },
] as const;

export function EmailComposer() {
  const [view, setView] = useState<"compose" | "history">("compose");
  return (
    <>
      <div className="console-row">
        <PillTabs
          tabs={VIEWS}
          active={view}
          onSelect={setView}
          idPrefix="developer-email"
          label="Email views"
        />
      </div>
      <div className="console-stack" {...tabPanelProps("developer-email", "compose", view)}>
        <Compose />
      </div>
      <div {...tabPanelProps("developer-email", "history", view)}>
        {view === "history" && <EmailHistory />}
      </div>
    </>
  );
}

function Compose() {
  const { draft, recipients } = useComposerStore();
  const lookUp = useRequest<RecipientResolution>();
  const preview = useRequest<BroadcastPreview>();
  useEffect(() => leaveMessage, []);

  const document = useMemo(() => draftToDocument(draft), [draft]);
  const issues = useMemo(() => validateDocument(document), [document]);
  const { entries, leftOut } = useMemo(() => parseRecipientEntries(recipients.typed), [recipients]);
  const documentText = JSON.stringify(document);
  const resolution = lookUp.about === recipients ? lookUp.answer : undefined;
  const lookedUp = useMemo(
    () => resolution && sortRecipients(resolution, draft.essential),
    [resolution, draft.essential],
  );

  return (
    <>
      <DraftEditor
        draft={draft}
        document={document}
        onChange={(change) => useComposerStore.setState(({ draft }) => ({ draft: { ...draft, ...change } }))}
      />
      {issues.length > 0 && (
        <section aria-label="Problems with this message">
          <Alert tone="error" title="This message cannot be sent yet.">
            <ul>
              {issues.map(({ path, message }) => (
                <li key={path}>
                  <strong>{path}.</strong> {message}
                </li>
              ))}
            </ul>
          </Alert>
        </section>
      )}
      <Recipients
        raw={recipients.typed}
        entries={entries}
        leftOut={leftOut}
        lookedUp={lookedUp}
        essential={draft.essential}
        request={lookUp}
        onRawChange={(typed) => useComposerStore.setState({ recipients: { typed } })}
        onResolve={() => lookUp.send({ type: "developer.email.resolve", entries }, recipients)}
      />
      <EmailPreview
        preview={preview.answer}
        loading={preview.busy}
        error={preview.error}
        canRefresh={issues.length === 0}
        stale={preview.answer !== undefined && preview.about !== documentText}
        onRefresh={() => preview.send({ type: "developer.email.preview", document }, documentText)}
      />
      <Sending
        document={document}
        isValid={issues.length === 0}
        entries={entries}
        deliverable={lookedUp?.deliverable.length}
      />
    </>
  );
}
