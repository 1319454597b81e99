import { UserRound } from "lucide-react";
import { useEffect, useState } from "react";
import { useShallow } from "zustand/react/shallow";
import { useCopied } from "../account/useCopied.ts";
import { activeAccountId, isSignedIn, useAccountStore } from "../store/index.ts";
import { Alert, Button, Dialog, EmptyState, Page, Spinner, Windowed } from "../ui/index.ts";
import { accentStyle } from "./accent.ts";
import { clipSymbolLabel, counted, formatCount } from "./labels.ts";
import { ProfileClipCard } from "./profileClipCard.tsx";
import { ProfileEditDialog } from "./profileEditDialog.tsx";
import { ProfileHeader } from "./profileHeader.tsx";
import { ReadyToPost } from "./readyToPost.tsx";
import "./profile.css";

/** The signed-in account's public page, and what could be posted on it. */
export function ProfileView() {
  const signedIn = useAccountStore((state) => isSignedIn(state.section));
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
  const postedClips = useAccountStore((state) => state.postedClips);
  const leaving = useAccountStore(
    useShallow(({ cloudClips }) =>
      // A post of another computer is known here by its own id alone.
      Object.values(cloudClips).flatMap((view) =>
        view.to_be_taken_down ? [view.public_url, view.clip_id] : [],
      ),
    ),
  );
  const { loadProfile, loadPostedClips, unpostClip } = useAccountStore.getState();
  const [editing, setEditing] = useState(false);
  const [notice, setNotice] = useState<string>();
  const [avatarPreview, setAvatarPreview] = useState<string>();
  const [takingDownId, setTakingDown] = useState<string>();
  const [copied, copy] = useCopied();
  const avatar = avatarPreview ?? profile?.avatar_url;
  const takingDown = postedClips.find(({ id }) => id === takingDownId);

  useEffect(() => {
    void loadProfile();
    void loadPostedClips();
  }, [loadProfile, loadPostedClips]);

  const copyLink = async (link: string) =>
    setNotice((await copy(link)) ? undefined : "Velmora could not reach the clipboard.");

  function edit() {
    setNotice(undefined);
    setEditing(true);
  }

  function takeDown(id: string) {
    setTakingDown(undefined);
    setNotice(undefined);
    // A refusal is shown as `profileError`, which goes once a later try has worked.
    void unpostClip(id);
  }

  return (
    <div className="vl-page vl-page--wide profile" style={accentStyle(profile?.theme.accent)}>
      {profile ? (
        <ProfileHeader
          profile={profile}
          avatar={avatar}
          copied={copied === profile.public_url}
          onCopy={copyLink}
          onEdit={edit}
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
      {error && <Alert tone="error">{error}</Alert>}
      {notice && notice !== error && <Alert>{notice}</Alert>}

      <section className="profile-posted" data-tour="profile-posted">
        {postedClips.length === 0 && profile?.posted_count === 0 && (
          <p className="profile-hint">Nothing is public yet. Post a synced clip below and it appears here.</p>
        )}
        {postedClips.length > 0 && (
          <Windowed
            items={postedClips}
            itemKey={({ id }) => id}
            className="profile-posts"
            label="Posted clips"
          >
            {(clip) => (
              <ProfileClipCard
                clip={clip}
                leaving={leaving.includes(clip.page_url) || leaving.includes(clip.id)}
                copied={copied === clip.page_url}
                onCopy={copyLink}
                onDelete={() => setTakingDown(clip.id)}
              />
            )}
          </Windowed>
        )}
      </section>
      <OlderPosts />
      <ReadyToPost />

      {editing && profile && (
        <ProfileEditDialog
          profile={profile}
          avatar={avatar}
          notice={notice}
          onAvatarPreview={setAvatarPreview}
          onNotice={setNotice}
          onClose={() => setEditing(false)}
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
              <Button variant="danger" onClick={() => takeDown(takingDown.id)}>
                Delete from profile
              </Button>
            </>
          }
        >
          <p className="vl-muted">
            Takes {clipSymbolLabel(takingDown.symbol)} off your public page. It stays in your cloud library,
            and on every computer that has it.
          </p>
        </Dialog>
      )}
    </div>
  );
}

function OlderPosts() {
  const shown = useAccountStore((state) => state.postedClips.length);
  const total = useAccountStore((state) => state.profile?.posted_count);
  const more = useAccountStore((state) => state.morePostedClips);
  const [loading, setLoading] = useState(false);
  if (!more) return null;
  const load = async () => {
    setLoading(true);
    await useAccountStore.getState().loadPostedClips("older");
    setLoading(false);
  };
  return (
    <p className="profile-more vl-muted vl-num">
      <Button busy={loading} onClick={load}>
        Show more
      </Button>
      {total !== undefined && `${formatCount(shown)} of ${counted(total, "clip")}`}
    </p>
  );
}
