import { UserRound } from "lucide-react";
import { useEffect, useState } from "react";
import type { PostedClipView } from "#contract/account/profile.ts";
import { useCopied } from "../account/useCopied.ts";
import { type AccountStoreState, activeAccountId, useAccountStore, useUntold } from "../store/index.ts";
import { Alert, Button, Dialog, EmptyState, Page, Spinner } from "../ui/index.ts";
import { accentStyle } from "./accent.ts";
import { clipSymbolLabel, counted, formatCount } from "./labels.ts";
import { ProfileClipCard } from "./profileClipCard.tsx";
import { ProfileEditDialog } from "./profileEditDialog.tsx";
import { ProfileHeader } from "./profileHeader.tsx";
import { ReadyToPost } from "./readyToPost.tsx";
import "./profile.css";

/** The signed-in account's public page, and what could be posted on it. */
export function ProfileView() {
  const signedIn = useAccountStore((state) => state.section?.account.status === "active");
  const accountId = useAccountStore((state) => activeAccountId(state.section));
  return signedIn ? <ProfilePage key={accountId} /> : <SignedOutPrompt />;
}

function SignedOutPrompt() {
  const exitLocalOnly = useAccountStore((state) => state.exitLocalOnly);
  return (
    <Page
      eyebrow="Profile"
      title="Your public page"
      description="A profile is where the clips you choose to publish live, at an address you can share. Recording, the library, the editor and exporting all work without one."
    >
      <EmptyState
        icon={<UserRound />}
        title="Sign in to set up your profile and publish clips."
        action={
          <Button variant="primary" onClick={exitLocalOnly}>
            Sign in
          </Button>
        }
      />
    </Page>
  );
}

function ProfilePage() {
  const profile = useAccountStore((state) => state.profile);
  const error = useAccountStore((state) => state.profileError);
  const untold = useUntold(error);
  const postedClips = useAccountStore((state) => state.postedClips);
  // The list and the count may be older than the last post, and the service out of reach.
  const nothingPublic = useAccountStore(
    (state) => state.postedClips.length + countPosts(state) === 0 && state.profile?.posted_count === 0,
  );
  const { unpostClip } = useAccountStore.getState();
  const [editing, setEditing] = useState(false);
  const [notice, setNotice] = useState<string>();
  const [avatarPreview, setAvatarPreview] = useState<string>();
  const [takingDown, setTakingDown] = useState<PostedClipView>();
  const [copied, copy] = useCopied();
  const avatar = avatarPreview ?? profile?.avatar_url;

  useEffect(keepPageCurrent, []);

  const copyLink = async (link: string) =>
    setNotice((await copy(link)) ? undefined : "Velmora could not reach the clipboard.");

  function edit(open: boolean) {
    setNotice(undefined);
    setEditing(open);
  }

  async function takeDown({ id }: PostedClipView) {
    setTakingDown(undefined);
    const outcome = await unpostClip(id);
    // What the service refused is the page's error already, and ends with it.
    setNotice(outcome.ok || useAccountStore.getState().profileError ? undefined : outcome.message);
  }

  return (
    <div className="vl-page vl-page--wide profile" style={accentStyle(profile?.theme.accent)}>
      {profile ? (
        <ProfileHeader
          profile={profile}
          avatar={avatar}
          copied={copied === profile.public_url}
          onCopy={copyLink}
          onEdit={() => edit(true)}
        />
      ) : error ? (
        <p className="profile-hint">Your page could not be read yet. It appears here once it is.</p>
      ) : (
        <p className="profile-loading" aria-busy>
          <Spinner />
          Loading your page…
        </p>
      )}
      {profile && !profile.handle && (
        <Alert tone="warning">
          Your page has no address yet. Choose a username on the Velmora website and it becomes reachable;
          until then nothing can be posted.
        </Alert>
      )}
      {untold && <Alert tone="error">{untold}</Alert>}
      {notice && notice !== error && <Alert>{notice}</Alert>}

      <section className="profile-posted" aria-label="Posted clips" data-tour="profile-posted">
        {nothingPublic && (
          <p className="profile-hint">Nothing is public yet. Post a synced clip below and it appears here.</p>
        )}
        {postedClips.map((clip) => (
          <ProfileClipCard
            key={clip.id}
            clip={clip}
            copied={copied === clip.page_url}
            onCopy={copyLink}
            onDelete={() => setTakingDown(clip)}
          />
        ))}
      </section>
      <MorePosts />
      <ReadyToPost />

      {editing && profile && (
        <ProfileEditDialog
          profile={profile}
          avatar={avatar}
          notice={notice}
          onAvatarPreview={setAvatarPreview}
          onNotice={setNotice}
          onClose={() => edit(false)}
        />
      )}
      {takingDown && (
        <Dialog
          alert
          title="Delete from profile"
          size="small"
          onClose={() => setTakingDown(undefined)}
          footer={
            <>
              <Button variant="ghost" data-autofocus onClick={() => setTakingDown(undefined)}>
                Cancel
              </Button>
              <Button variant="danger" onClick={() => takeDown(takingDown)}>
                Delete from profile
              </Button>
            </>
          }
        >
          <p className="vl-muted">
            Takes {clipSymbolLabel(takingDown.symbol)} off your public page. The clip stays in your library
            and on this computer, and its cloud copy is untouched.
          </p>
        </Dialog>
      )}
    </div>
  );
}

function MorePosts() {
  const shown = useAccountStore((state) => state.postedClips.length);
  const total = useAccountStore((state) => state.profile?.posted_count);
  const more = useAccountStore((state) => state.morePostedClips);
  const [loading, setLoading] = useState(false);
  if (!more) return null;
  const load = async () => {
    setLoading(true);
    await useAccountStore.getState().loadMorePostedClips();
    setLoading(false);
  };
  return (
    <p className="profile-more vl-num">
      <Button busy={loading} onClick={load}>
        Show more
      </Button>
      {total !== undefined && `${formatCount(shown)} of ${counted(total, "clip")}`}
    </p>
  );
}

/** Reads the page, and which clips could be on it, now, when the connection or the service returns, and when an upload has ended in a post. */
function keepPageCurrent(): () => void {
  const { loadProfile, loadPostedClips, refreshCloudList } = useAccountStore.getState();
  const read = () => void Promise.all([loadProfile(), loadPostedClips(), refreshCloudList()]);
  read();
  window.addEventListener("online", read);
  const unsubscribe = useAccountStore.subscribe((now, before) => {
    const isBack = before.lastError !== null && now.lastError === null && now.profileError !== null;
    // A post made here is counted when its answer comes; a read before that would count it twice.
    if (isBack || (!now.postingClipId && countPosts(now) !== countPosts(before))) read();
  });
  return () => {
    window.removeEventListener("online", read);
    unsubscribe();
  };
}

const countPosts = ({ cloudClips }: AccountStoreState) =>
  Object.values(cloudClips).filter((view) => view.posted).length;
