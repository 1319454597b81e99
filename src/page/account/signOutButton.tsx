import { useCallback, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import type { CloudClipView } from "#contract/account/section.ts";
import { isGivenUp } from "../logic/cloudStateTexts.ts";
import { useAccountStore } from "../store/index.ts";
import { Button, type ButtonProps, Dialog } from "../ui/index.ts";

/**
 * Signs out. It asks first where posts or cloud copies are still to be deleted, which only their own account
 * can do.
 */
export function SignOutButton(looks: Pick<ButtonProps, "size" | "variant">) {
  const clips = useAccountStore((state) => state.cloudClips);
  const [leaving, setLeaving] = useState(false);
  const unfinished = unfinishedRemovals(Object.values(clips));
  const isFinished = unfinished.length === 0;

  const signOut = useCallback(() => {
    setLeaving(false);
    void useAccountStore.getState().send({ type: "account.logout" });
  }, []);
  const leave = async () => {
    const { callOffPost } = useAccountStore.getState();
    const waiting = Object.values(clips).filter(({ to_be_posted }) => to_be_posted);
    // What the service has yet to answer may be public by now, and then waits to be taken down.
    await Promise.all(waiting.map(({ clip_id }) => callOffPost(clip_id)));
    setLeaving(true);
  };
  useEffect(() => {
    if (leaving && isFinished) signOut();
  }, [leaving, isFinished, signOut]);

  return (
    <>
      <Button {...looks} onClick={leave}>
        Sign out
      </Button>
      {leaving &&
        !isFinished &&
        createPortal(
          <Dialog
            alert
            title="Sign out"
            size="small"
            onClose={() => setLeaving(false)}
            footer={
              <>
                <Button variant="ghost" data-autofocus onClick={() => setLeaving(false)}>
                  Stay signed in
                </Button>
                <Button variant="danger" onClick={signOut}>
                  Sign out now
                </Button>
              </>
            }
          >
            {unfinished.map((waits) => (
              <p key={waits}>{waits}</p>
            ))}
            <p className="vl-muted">
              Velmora keeps trying while you are signed in. Wait here, and you are signed out when it is done.
              If you sign out now, it waits until you sign in again on this computer.
            </p>
          </Dialog>,
          document.body,
        )}
    </>
  );
}

/** What was asked to be taken away from the service and is still there. */
function unfinishedRemovals(clips: CloudClipView[]): string[] {
  const ended = clips.filter(({ to_be_taken_down }) => to_be_taken_down);
  const posts = ended.filter(({ posted }) => posted).length;
  const unanswered = ended.length - posts;
  const copies = clips.filter((clip) => clip.deleting && !isGivenUp(clip)).length;
  return [
    posts > 0 &&
      `${posts === 1 ? "1 clip is" : `${posts} clips are`} still on your public page, waiting to be taken down.`,
    unanswered > 0 &&
      `${unanswered === 1 ? "1 clip" : `${unanswered} clips`} may be on your public page, waiting to be taken down.`,
    copies > 0 && `${copies === 1 ? "1 cloud copy is" : `${copies} cloud copies are`} still to be deleted.`,
  ].filter((sentence) => sentence !== false);
}
