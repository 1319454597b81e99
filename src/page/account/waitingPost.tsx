import { Clock } from "lucide-react";
import { sharingProblem } from "../logic/cloudStateTexts.ts";
import { useAccountStore } from "../store/index.ts";
import { Button, type ButtonProps, useDeliberatePress } from "../ui/index.ts";

/** Whether a post of the clip has been asked for that the service has not answered yet. */
export const useWaitsForPost = (clipId: string): boolean =>
  useAccountStore(({ cloudClips, posting }) =>
    Boolean(cloudClips[clipId]?.to_be_posted || posting.includes(clipId)),
  );

/** Replaces the "Post" button while a post waits for the clip's upload or the service. A press calls the post off. */
export function WaitingPost({
  clipId,
  ...looks
}: { clipId: string } & Pick<ButtonProps, "size" | "variant" | "density">) {
  const problem = useAccountStore((state) => sharingProblem(state.cloudClips[clipId]));
  const callOff = useDeliberatePress(() => useAccountStore.getState().callOffPost(clipId));
  return (
    <Button
      {...looks}
      icon={<Clock />}
      hint={`${problem ? `${problem} ` : ""}Press to call the post off; the upload goes on.`}
      {...callOff}
    >
      <span className="vl-truncate">Waiting to post</span>
    </Button>
  );
}
