import { Check, CloudUpload, RefreshCw, TriangleAlert, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { projectStateOf } from "#contract/projectState.ts";
import { desktop } from "../../../store/desktop.ts";
import { activeAccountId, errorMessage, useAccountStore } from "../../../store/index.ts";
import { Button, FieldError, IconButton, Popover } from "../../../ui/index.ts";
import { isDirty } from "../clipDocument.ts";
import { useClip, useDocument, useEditor } from "../context.ts";
import { editorCloudSyncPresentation } from "./cloudSyncView.ts";
import { askForAccess, useUploadButton } from "./sharing.ts";

/** The upload button. Once the clip is in the cloud, it tells whether this edit is. Give it the account as its key. */
export function EditorCloudSync() {
  const editor = useEditor();
  const { document } = editor;
  const clip = useClip();
  const upload = useUploadButton();
  const [status, setStatus] = useProjectStatus(upload.label);
  const [saving, setSaving] = useState(false);
  const [opening, setOpening] = useState(false);
  const isShown = useRef(true);
  useEffect(
    () => () => {
      isShown.current = false;
    },
    [],
  );
  const view = editorCloudSyncPresentation(status, useDocument(isDirty), saving);
  const label = view.label ?? upload.label;

  const startUpload = async () => {
    if (upload.action !== "upload") return askForAccess(editor, upload.action);
    document.notify(undefined);
    if (await document.flushSave()) useAccountStore.getState().openUploadPrompt(clip.id);
  };
  const fail = (failure: unknown, fallback: string) =>
    setStatus({ ...status, clipId: clip.id, state: "error", error: errorMessage(failure, fallback) });
  const saveToCloud = async (close: () => void) => {
    setSaving(true);
    try {
      if (!(await document.flushSave()) || !isShown.current) return;
      const outcome = await desktop().saveClipCloudEdits(clip.id, { replaceLatest: view.conflict });
      setStatus(outcome);
      if (outcome.state === "synced") close();
    } catch (failure) {
      fail(failure, "Could not save edited changes. Try again.");
    } finally {
      setSaving(false);
    }
  };
  const openCloudVersion = async (close: () => void) => {
    setOpening(true);
    try {
      await document.openCloudVersion();
      close();
    } catch (failure) {
      fail(failure, "Could not open the cloud version. Try again.");
    } finally {
      setOpening(false);
    }
  };

  if (!view.synced) {
    return (
      <Button
        variant="ghost"
        density="compact"
        icon={<CloudUpload />}
        busy={view.busy}
        busyIcon={<RefreshCw />}
        hint={upload.notice}
        disabled={upload.disabled}
        onClick={startUpload}
      >
        <span className="vl-truncate">{label}</span>
      </Button>
    );
  }
  const Unsaved = status.state === "error" ? TriangleAlert : CloudUpload;
  const saveLabel = view.conflict ? "Replace cloud version" : "Save edited changes";
  return (
    <Popover
      label="Cloud sync status"
      align="end"
      className="ce-cloud"
      trigger={(props) => (
        <Button
          {...props}
          variant="ghost"
          density="compact"
          icon={<Check />}
          busy={view.busy}
          busyIcon={<RefreshCw />}
          hint={view.warning ? "Edited changes are not saved to cloud" : "View cloud sync status"}
        >
          <span className="vl-truncate">{label}</span>
          {view.warning && <Unsaved role="img" aria-label="Edited changes not saved to cloud" />}
        </Button>
      )}
    >
      {(close) => (
        <>
          <h2>{view.heading}</h2>
          <IconButton label="Close cloud sync status" size="small" onClick={close}>
            <X />
          </IconButton>
          <p className="vl-muted">{view.message}</p>
          {status.state === "error" && <FieldError>{status.error}</FieldError>}
          {upload.notice && <p className="ce-note">{upload.notice}</p>}
          {view.conflict && (
            <>
              <p className="vl-muted">Until you leave the editor, Undo then brings back your edits.</p>
              <Button
                variant="primary"
                busy={opening}
                disabled={view.busy}
                onClick={() => openCloudVersion(close)}
              >
                Open cloud version
              </Button>
            </>
          )}
          {view.unsaved && upload.action === "consent" && (
            <Button
              variant="primary"
              onClick={() => {
                close();
                useAccountStore.getState().openCloudConsent();
              }}
            >
              Turn on cloud sync
            </Button>
          )}
          {view.unsaved && upload.action !== "consent" && (
            <Button
              variant={view.conflict ? "secondary" : "primary"}
              busy={view.busy}
              disabled={upload.action !== "upload" || upload.disabled || opening}
              onClick={() => saveToCloud(close)}
            >
              {view.busy ? "Saving edited changes…" : saveLabel}
            </Button>
          )}
        </>
      )}
    </Popover>
  );
}

/** Asks the core again whenever the project or the upload moves on. A pushed state wins over a slower answer. */
function useProjectStatus(uploadLabel: string) {
  const clip = useClip();
  const accountId = useAccountStore((state) => activeAccountId(state.section));
  const [status, setStatus] = useState(() => projectStateOf(clip, accountId));
  const project = JSON.stringify([clip.cloudProject, clip.cloudSource?.latestProjectRevision]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the project and the upload are the reasons to ask again
  useEffect(() => {
    if (!accountId) return;
    let superseded = false;
    desktop()
      .getClipCloudProjectState(clip.id)
      .then(
        (answer) => superseded || setStatus(answer),
        () => {},
      );
    const stop = desktop().onEvent(({ type, payload }) => {
      if (type !== "clip-project-sync" || payload.clipId !== clip.id) return;
      superseded = true;
      setStatus(payload);
    });
    return () => {
      superseded = true;
      stop();
    };
  }, [clip.id, accountId, project, uploadLabel]);
  return [status, setStatus] as const;
}
