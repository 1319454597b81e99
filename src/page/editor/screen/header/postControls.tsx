import { Check, ChevronDown, ChevronUp, ExternalLink, Eye, Send, Trash2, TriangleAlert } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { ClipPostStatusView } from "#contract/account/profile.ts";
import { EM_DASH } from "#model/tradeFigures.ts";
import { clipName } from "#model/trades.ts";
import { useWaitsForPost, WaitingPost } from "../../../account/waitingPost.tsx";
import { useRunningExport } from "../../../clips/useRunningExport.ts";
import { sharingProblem } from "../../../logic/cloudStateTexts.ts";
import {
  editorPostState,
  type PostPhase,
  postButtonModel,
  postingAvailability,
} from "../../../logic/posting.ts";
import { isSignedIn, useAccountStore, useShowsTrader, useVelmoraStore } from "../../../store/index.ts";
import { Button, Menu } from "../../../ui/index.ts";
import { useClip, useEditor, useSelectedLayout } from "../context.ts";
import type { Editor } from "../editor.ts";
import { askForAccess, useOlderPosts, useUploadButton } from "./sharing.ts";

const STATUS_PATIENCE_MS = 2000;

/** Posts the clip on the public profile, shows its views and takes it down. Give it the account as its key. */
export function PostControls() {
  const editor = useEditor();
  const clip = useClip();
  const clipId = clip.id;
  const shownLayout = useSelectedLayout();
  const { section, cloudClips, postedClips, unposting, unpostClip, openPostedClip } = useAccountStore();
  const cloud = cloudClips[clipId];
  const { isAsked: exporting, ratio } = useRunningExport(clip);
  const [phase, setPhase] = useState<PostPhase>("idle");
  const { status, checking, check } = usePostStatus(clipId);
  const waits = useWaitsForPost(clipId);
  const posting = postingAvailability(section, useShowsTrader(clip));
  const post = postButtonModel(
    useUploadButton(),
    posting,
    phase === "posting" && exporting ? "exporting" : phase,
    ratio,
  );
  const { posted, publicId, views } = editorPostState({ clipId, cloud, posts: postedClips, status });
  /** Why the last post was not made. Its text sends the trader here. */
  const refusal = cloud?.state !== "error" && sharingProblem(cloud);
  const { isPublicOlder } = useOlderPosts(posted);
  /** Another computer has posted it. Nothing but this button tells that. */
  const isOthersOlder = isPublicOlder && !cloud?.posted;
  const isOlder = isPublicOlder || Boolean(refusal);
  const busy = unposting.some((id) => id === clipId || id === publicId);
  const leaving = cloud?.to_be_taken_down ?? false;

  // The core has noted the wish and tells what becomes of it, also when it is called off before the service answers.
  useEffect(() => {
    if (waits) setPhase("idle");
  }, [waits]);
  const runPost = async () => {
    if (!(await useVelmoraStore.getState().askForLook(clipId, shownLayout))) return;
    editor.document.notify(undefined);
    setPhase("posting");
    if (await postFromStage(editor)) void check();
    setPhase("idle");
  };
  /** "Post" was pressed, and the consent that it asked for is given. */
  const [goesOn, setGoesOn] = useState(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: what may be posted is looked at once the consent is known here
  useEffect(() => {
    if (!goesOn) return;
    setGoesOn(false);
    if (posting.available) void runPost();
    else editor.document.notify(posting.reason);
  }, [goesOn]);
  const pressPost = () =>
    post.action === "post" ? runPost() : askForAccess(editor, post.action, () => setGoesOn(true));
  const removePost = async () => {
    const outcome = await unpostClip(publicId ?? clipId);
    if (!outcome.ok) {
      const waits = useAccountStore.getState().cloudClips[clipId]?.to_be_taken_down;
      const later = waits ? " The post is removed once the service answers." : "";
      return editor.document.reportFailure("Post not removed", outcome.message + later);
    }
    void check();
  };

  const openPost = async () => {
    const outcome = await openPostedClip(publicId!);
    if (!outcome.ok) editor.document.reportFailure("Post not opened", outcome.message);
  };

  if (waits) return <WaitingPost clipId={clipId} variant="ghost" density="compact" />;
  if (!posted) {
    const isRefused = post.action === "post" && refusal;
    return (
      <Button
        variant="ghost"
        density="compact"
        icon={isRefused ? <TriangleAlert /> : <Send />}
        hint={isRefused || post.notice}
        disabledReason={post.action === "blocked" ? post.notice : undefined}
        busy={busy}
        disabled={exporting || checking || (post.disabled && !post.notice)}
        onClick={pressPost}
      >
        <span className="vl-truncate">
          {busy ? "Removing…" : checking ? "Checking post…" : isRefused ? "Not posted" : post.label}
        </span>
      </Button>
    );
  }
  const count = views?.toLocaleString();
  return (
    <>
      <span
        className="ce-status vl-num"
        title={count ? `${count} views on this post` : "View count is currently unavailable"}
      >
        <Eye />
        <span>
          {count ?? EM_DASH} <span className="ce-views">views</span>
        </span>
      </span>
      <Menu
        label="Post actions"
        align="end"
        trigger={(props) => (
          <Button
            {...props}
            variant="ghost"
            density="compact"
            icon={isOthersOlder ? <TriangleAlert /> : <Check />}
            busy={busy}
            hint="Manage this published clip"
          >
            {busy || leaving ? "Removing…" : "Posted"}
            {props["aria-expanded"] ? <ChevronUp /> : <ChevronDown />}
          </Button>
        )}
        items={[
          {
            label: "View in browser",
            title: publicId ? undefined : "Reconnect to load the public post link",
            icon: <ExternalLink />,
            disabled: !publicId,
            onSelect: openPost,
          },
          ...(isOlder
            ? [
                {
                  label: "Post this version",
                  icon: <Send />,
                  title: post.notice,
                  disabled: post.disabled,
                  onSelect: pressPost,
                },
              ]
            : []),
          { label: "Remove post", icon: <Trash2 />, danger: true, onSelect: removePost },
        ]}
      />
    </>
  );
}

/** Has the core post the clip as it is on the stage at this moment, whatever is edited from now on. */
async function postFromStage({ document }: Editor): Promise<boolean> {
  const edit = document.send();
  if (edit === undefined) return false;
  const { clip, state } = document;
  const outcome = await useVelmoraStore
    .getState()
    .postFromStage({ clipId: clip.id, edit, template: state.template, layoutId: state.selectedLayoutId });
  if (!outcome.ok) document.reportFailure(`${clipName(clip)} was not posted`, outcome.message);
  return outcome.ok;
}

/** What the service says of the clip's post. It is asked again whenever that may have changed; its last answer counts. */
function usePostStatus(clipId: string) {
  const canAsk = useAccountStore(({ section, online }) => online && isSignedIn(section));
  const posted = useAccountStore(({ cloudClips }) => cloudClips[clipId]?.posted);
  const address = useAccountStore(({ cloudClips }) => cloudClips[clipId]?.public_url);
  const [status, setStatus] = useState<ClipPostStatusView>();
  const [checking, setChecking] = useState(canAsk);
  const latest = useRef(0);

  const check = async (): Promise<void> => {
    const turn = ++latest.current;
    setStatus(undefined);
    setChecking(canAsk);
    if (!canAsk) return;
    // A slow service must not keep anybody from posting.
    setTimeout(() => turn === latest.current && setChecking(false), STATUS_PATIENCE_MS);
    const answer = await useAccountStore
      .getState()
      .send({ type: "account.profile.clip-status", clip_id: clipId });
    if (turn !== latest.current) return;
    setStatus(answer?.type === "profile-clip-status" ? answer.status : undefined);
    setChecking(false);
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these is a reason to ask again
  useEffect(() => void check(), [clipId, canAsk, posted, address]);
  return { status, checking, check };
}
