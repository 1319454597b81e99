import { LOOK_FIRST, useVelmoraStore } from "../store/index.ts";
import { Button, Dialog } from "../ui/index.ts";

/** Stands between "Post" and the public page, while nobody has looked at a video that may show too much. */
export function LookQuestion() {
  const question = useVelmoraStore((state) => state.lookQuestion);
  if (!question) return null;
  const { clip, answer } = question;
  const look = () => {
    answer(false);
    const { editorClip, closeExportDialog, openEditor } = useVelmoraStore.getState();
    closeExportDialog();
    if (editorClip?.id !== clip.id) void openEditor(clip);
  };
  return (
    <Dialog
      alert
      title={LOOK_FIRST.title}
      size="small"
      onClose={() => answer(false)}
      footer={
        <>
          <Button data-autofocus onClick={look}>
            Look first
          </Button>
          <Button variant="danger" onClick={() => answer(true)}>
            I have looked, post it
          </Button>
        </>
      }
    >
      <p className="vl-muted">{LOOK_FIRST.message}</p>
    </Dialog>
  );
}
