import { useCallback, useEffect, useState } from "react";
import { createPortal } from "react-dom";
import type { CloudClipView } from "#contract/account/section.ts";
import { isGivenUp, sharingProblem } from "../logic/cloudStateTexts.ts";
import { useAccountStore } from "../store/index.ts";
import { Button, type ButtonProps, Dialog, useDeliberatePress } from "../ui/index.ts";

/**
 * Signs out. It asks first where clips wait to be posted, which ends with the sign-in, and where posts or cloud copies are
 * still to be deleted, which only their own account can do.
 */
export function SignOutButton(looks: Pick<ButtonProps, "size" | "variant">) {
  const clips = useAccountStore((state) => state.cloudClips);
  /** The clips whose posts are waited for before the sign-out, once that is asked for. */
  const [awaited, setAwaited] = useState<string[]>();
  const toBePosted = Object.values(clips).filter(({ to_be_posted }) => to_be_posted);
  const removals = unfinishedRemovals(Object.values(clips));
  const ended = awaited?.filter((id) => !clips[id]?.to_be_posted);
  const refusals = new Set(ended?.flatMap((id) => sharingProblem(clips[id]) ?? []));
  const isWaiting = toBePosted.length + removals.length > 0;
  const isFinished = !isWaiting && refusals.size === 0;

  const signOut = useCallback(() => {
    setAwaited(undefined);
    void useAccountStore.getState().send({ type: "account.logout" });
  }, []);
  /** What the service has yet to answer may be public by now, and then is one of the removals. */
  const callOffPosts = () => {
    const { callOffPost } = useAccountStore.getState();
    setAwaited([]);
    for (const { clip_id } of toBePosted) void callOffPost(clip_id);
  };
  // A second press would come before the question that the first one leads to can be read.
  const confirm = useDeliberatePress(toBePosted.length > 0 ? callOffPosts : signOut);
  useEffect(() => {
    if (awaited && isFinished) signOut();
  }, [awaited, isFinished, signOut]);

  return (
    <>
      <Button {...looks} onClick={() => setAwaited(toBePosted.map(({ clip_id }) => clip_id))}>
        Sign out
      </Button>
      {awaited &&
        !isFinished &&
        createPortal(
          <Dialog
            alert
            title="Sign out"
            size="small"
            onClose={() => setAwaited(undefined)}
            footer={
              <>
                <Button variant="ghost" data-autofocus onClick={() => setAwaited(undefined)}>
                  Stay signed in
                </Button>
                <Button variant="danger" {...confirm}>
                  Sign out now
                </Button>
              </>
            }
          >
            {toBePosted.length > 0 && (
              <p>
                {toBePosted.length === 1 ? "1 clip still waits" : `${toBePosted.length} clips still wait`} to
                be posted, and won't be if you sign out now.
              </p>
            )}
            {removals.map((removal) => (
              <p key={removal}>{removal}</p>
            ))}
            {[...refusals].map((refusal) => (
              <p key={refusal}>{refusal}</p>
            ))}
            {isWaiting && (
              <p className="vl-muted">
                Velmora keeps trying while you are signed in. Wait here, and you are signed out when it is
                done.
                {removals.length > 0 &&
                  " If you sign out now, a removal waits until you sign in again on this computer."}
              </p>
            )}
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
