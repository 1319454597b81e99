import type { AccountErrorRecord, CloudClipView } from "#contract/account/section.ts";
import { clipName } from "#model/trades.ts";
import { sharingProblem } from "../logic/cloudStateTexts.ts";
import { useAccountStore } from "./account/accountStore.ts";
import type { AccountStoreState } from "./account/state.ts";
import { desktop } from "./desktop.ts";
import { useVelmoraStore } from "./store.ts";
import { toast } from "./toasts.ts";

const ASK_AGAIN_MS = 8_000;

/** Keeps the account store current, and tells what becomes of its posts, until the returned function is called. */
export function connectAccountEvents(): () => void {
  const { applyEvent } = useAccountStore.getState();
  const endings = [window.velmoraAccount?.onAccountEvent(applyEvent), useAccountStore.subscribe(tellOfPosts)];
  const timer = setInterval(askAgain, ASK_AGAIN_MS);
  return () => {
    for (const end of endings) end?.();
    clearInterval(timer);
  };
}

/** Whoever has asked for a post may have left the screen long before it is made, or refused. */
function tellOfPosts({ cloudClips }: AccountStoreState, before: AccountStoreState): void {
  if (cloudClips === before.cloudClips) return;
  for (const view of Object.values(cloudClips)) {
    const earlier = before.cloudClips[view.clip_id];
    if (earlier?.to_be_posted && earlier !== view) void tellOfPost(view, earlier);
  }
}

async function tellOfPost(view: CloudClipView, earlier: CloudClipView): Promise<void> {
  const { boot, editorClip, view: screen } = useVelmoraStore.getState();
  const listed = boot?.clips.find(({ id }) => id === view.clip_id);
  const clip =
    listed ??
    (await desktop()
      .readClip(view.clip_id)
      .catch(() => undefined));
  // While the clip is open, its editor says so itself.
  if (!clip || editorClip?.id === clip.id) return;
  const ticker = clipName(clip);
  const tell = (...notice: Parameters<typeof toast>) => useVelmoraStore.setState(toast(...notice));
  // An upload says the same after each of its tries.
  const isTriedAgain = view.to_be_posted && view.state === "error";
  const problem = isTriedAgain ? undefined : sharingProblem(view);
  const isMade = view.posted && !view.to_be_posted;
  if (isMade && (!earlier.posted || view.posted_video !== earlier.posted_video)) {
    if (screen !== "profile" || editorClip)
      tell("success", `${ticker} is posted`, "Everybody can see it on your public page.", {
        action: { label: "Open profile", view: "profile" },
      });
  } else if (problem && problem !== sharingProblem(earlier))
    tell(view.to_be_posted ? "warning" : "error", `${ticker} was not posted`, problem);
}

let shown: AccountErrorRecord | null = null;

/**
 * Asks the service again after a failure that will pass, and so takes the error off the screen once it answers. A new
 * error stands for a whole interval first, so that it can be read.
 */
async function askAgain(): Promise<void> {
  const { lastError, online, loadProfile, loadPostedClips } = useAccountStore.getState();
  const isNew = lastError !== shown;
  shown = lastError;
  if (isNew || !online || lastError?.verdict !== "away") return;
  await loadProfile();
  if (!useAccountStore.getState().lastError) await loadPostedClips();
}
