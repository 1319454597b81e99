/*
 * Offers a menu for a clip's cloud copy: a step to resume or retry where the upload has stopped,
 * then one entry that ends the upload or deletes the copy. The account store gives the state by
 * clip id. Deleting a copy that exists is confirmed in a dialog first, while cancelling an upload
 * acts at once.
 */
import { Cloud, CloudOff, Play, RotateCw } from "lucide-react";
import { useState } from "react";
import { createPortal } from "react-dom";
import type { ListedClip } from "#model/clip.ts";
import { clipName } from "#model/trades.ts";
import { cloudChip } from "../logic/cloudStateTexts.ts";
import { useAccountStore } from "../store/index.ts";
import { Button, Dialog, IconButton, Menu, type MenuItem } from "../ui/index.ts";

/**
 * The keys are the two states that have a next step. The constant types keep each message type an
 * exact text rather than any string.
 */
const NEXT_STEPS = {
  paused: { type: "account.cloud.resume", label: "Resume upload", icon: <Play /> },
  error: { type: "account.cloud.retry", label: "Try again", icon: <RotateCw /> },
} as const;

/** The menu of a clip that is in the cloud or on its way there. It resumes or cancels the upload, or deletes the copy. */
export function CloudCopyMenu({ clip }: { clip: ListedClip }) {
  const { id: clip_id, cloudSource } = clip;
  const name = clipName(clip);
  const view = useAccountStore((state) => state.cloudClips[clip_id]);
  const { send, deleteCloudCopy } = useAccountStore.getState();
  const [asking, setAsking] = useState(false);
  // A clip with a cloud source that is already synced has no menu, since nothing is left to resume
  // or cancel. The return has to stay below the hooks, which must run in the same order on each
  // render.
  if (!view || view.state === "local_only" || (cloudSource && view.state === "synced")) return null;

  const items: MenuItem[] = [];
  if (view.state === "paused" || view.state === "error") {
    // The type belongs to the message that is sent, so it is split off and only label and icon go
    // into the menu item.
    const { type, ...step } = NEXT_STEPS[view.state];
    items.push({ ...step, onSelect: () => send({ type, clip_id }) });
  }
  // Shared by the three entries below, of which exactly one is added. It is disabled while a
  // deletion is pending, so the menu cannot ask for a second one.
  const ending = { icon: <CloudOff />, danger: true, disabled: view.state === "deletion_pending" };
  // The cloud copy of another computer's clip is never deleted from here: this computer has no other footage of it.
  if (cloudSource) {
    // Takes the upload out of the queue and leaves deleteCloudCopy, used by the other two entries,
    // uncalled.
    const onSelect = () => send({ type: "account.cloud.remove-from-queue", clip_id });
    items.push({ ...ending, label: "Cancel upload", onSelect });
  } else if (view.synced_at || view.posted)
    items.push({ ...ending, label: "Delete cloud copy", onSelect: () => setAsking(true) });
  else items.push({ ...ending, label: "Cancel upload", onSelect: () => deleteCloudCopy(clip_id) });
  const confirm = () => {
    // The dialog closes before the deletion begins and does not wait for its outcome.
    setAsking(false);
    void deleteCloudCopy(clip_id);
  };
  return (
    <>
      <Menu
        label={`Cloud copy of ${name}`}
        align="end"
        trigger={(props) => (
          <IconButton size="small" label={`Cloud copy of ${name}`} {...props}>
            <Cloud />
          </IconButton>
        )}
        header={<p className="clip-cloud-state">{view.error?.message ?? cloudChip(view)?.label}</p>}
        items={items}
      />
      {asking &&
        // Outside the card: its style sheet sets `contain`, which would confine the dialog to the card's box.
        createPortal(
          <Dialog
            alert
            title="Delete cloud copy"
            size="small"
            onClose={() => setAsking(false)}
            footer={
              <>
                <Button variant="ghost" data-autofocus onClick={() => setAsking(false)}>
                  Cancel
                </Button>
                <Button variant="danger" onClick={confirm}>
                  Delete cloud copy
                </Button>
              </>
            }
          >
            <p className="vl-muted">
              Deletes {name} from your cloud library{view.posted && " and takes it off your public page"}.
              Your other computers keep it only if they have downloaded it. The clip stays on this computer.
            </p>
          </Dialog>,
          document.body,
        )}
    </>
  );
}
