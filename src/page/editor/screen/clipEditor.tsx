import { memo, useEffect, useLayoutEffect, useState } from "react";
import { useAccountStore, useRecording, useVelmoraStore } from "../../store/index.ts";
import { useAnyDialogOpen, useKeys } from "../../ui/index.ts";
import { selectedSegmentView } from "../model/view.ts";
import { EditorContext, useDocument, useEdit, useEditor, useScreen } from "./context.ts";
import { AutoEditDialog } from "./dialogs/autoEditDialog.tsx";
import { AutoEditOverlay } from "./dialogs/autoEditOverlay.tsx";
import { SpeedModal } from "./dialogs/speedModal.tsx";
import { TextModal } from "./dialogs/textModal.tsx";
import { Editor } from "./editor.ts";
import { Header } from "./header/header.tsx";
import { SidePanel } from "./panel/sidePanel.tsx";
import { onSaveKey, onScreenKey } from "./shortcuts.ts";
import { Stage } from "./stage/stage.tsx";
import { PlanSummary } from "./stage/transport.tsx";
import { AutoEditOffer, LookFirst, ProblemLine } from "./timeline/messages.tsx";
import { Timeline } from "./timeline/timeline.tsx";
import { Toolbar } from "./timeline/toolbar.tsx";
import "./clipEditor.css";

/** The screen that edits the store's open clip. It lives for one clip; give it the id as its key. */
export const ClipEditor = memo(function ClipEditor({ clipId }: { clipId: string }) {
  const [editor] = useState(() => {
    const { editorClip, boot } = useVelmoraStore.getState();
    return new Editor(editorClip!, boot!.platform);
  });
  useLayoutEffect(() => editor.open(), [editor]);
  useKeys("window", (event) => onSaveKey(editor, event));
  useKeys("screen", (event) => onScreenKey(editor, event));

  return (
    <EditorContext value={editor}>
      <main className="ce-editor" aria-label="Clip editor">
        <Header />
        <div className="ce-room">
          <Stage />
          <PlanSummary />
          <Toolbar />
          <AutoEditOffer />
          <LookFirst />
          <ProblemLine />
          <Timeline />
        </div>
        <SidePanel />
        <AutoEditOverlay />
      </main>
      <Dialogs />
      <Errands clipId={clipId} />
    </EditorContext>
  );
});

function Dialogs() {
  const dialog = useScreen((state) => state.dialog);
  const selected = useEdit(selectedSegmentView);
  if (dialog?.kind === "text") return <TextModal initial={dialog.draft} editingId={dialog.editingId} />;
  if (dialog?.kind === "speed") return selected && <SpeedModal {...selected} />;
  return dialog ? <AutoEditDialog /> : null;
}

/** What the screen does without drawing anything. */
function Errands({ clipId }: { clipId: string }) {
  const { document, playback } = useEditor();

  const behindDialog = useAnyDialogOpen();
  useEffect(() => {
    if (behindDialog) playback.pause();
  }, [behindDialog, playback]);

  useRecording(useDocument(({ clip }) => clip));

  const consent = useAccountStore((state) => state.consentOutcome);
  useEffect(() => {
    if (!consent || (consent.clipId ?? clipId) !== clipId) return;
    document.notify(consent.message);
    useAccountStore.getState().clearConsentOutcome();
  }, [clipId, consent, document]);

  return null;
}
