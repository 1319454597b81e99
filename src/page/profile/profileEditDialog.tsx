import { Check, Trash2, Upload, UserRound } from "lucide-react";
import { useState } from "react";
import type { ProfileView } from "#contract/account/profile.ts";
import { Avatar } from "../account/avatar.tsx";
import { errorMessage, useAccountStore } from "../store/index.ts";
import { Alert, Button, Dialog, PillTabs, tabPanelProps } from "../ui/index.ts";
import { accentStyle } from "./accent.ts";
import { resizeToAvatar } from "./avatarPicture.ts";
import { type DraftErrors, draftFromProfile, type ProfileDraft, validateDraft } from "./draft.ts";
import { LinkFields, PageFields, SocialFields } from "./draftFields.tsx";

const TABS = [
  { id: "page", label: "Page" },
  { id: "links", label: "Links" },
  { id: "socials", label: "Socials" },
];

interface PictureProps {
  avatar: string | null | undefined;
  /** The page shows a new picture before the service has it. */
  onAvatarPreview: (dataUrl: string | undefined) => void;
  onNotice: (notice: string | undefined) => void;
}

interface ProfileEditDialogProps extends PictureProps {
  profile: ProfileView;
  notice: string | undefined;
  onClose: () => void;
}

export function ProfileEditDialog({ profile, notice, onClose, ...picture }: ProfileEditDialogProps) {
  const saving = useAccountStore((state) => state.profileSaving);
  const [typed, setTyped] = useState<Partial<ProfileDraft>>({});
  const [tab, setTab] = useState("page");
  const draft = { ...draftFromProfile(profile), ...typed };
  const { errors, patch } = validateDraft(draft, typed);
  const fields = { draft, errors, change: (part: Partial<ProfileDraft>) => setTyped({ ...typed, ...part }) };
  const panel = (id: string) => ({ ...tabPanelProps("profile-edit", id, tab), className: "profile-fields" });

  async function save() {
    if (!patch) return;
    if (Object.keys(patch).length === 0) return cancel();
    picture.onNotice(undefined);
    const outcome = await useAccountStore.getState().saveProfile(patch);
    if (outcome.ok) onClose();
    picture.onNotice(outcome.ok ? "Profile saved." : outcome.message);
  }

  function cancel() {
    // What is said to have failed may have arrived all the same, and shows then.
    if (notice) void useAccountStore.getState().loadProfile();
    picture.onNotice(undefined);
    onClose();
  }

  return (
    <Dialog
      title="Edit profile"
      description="This is the page people see when you share a clip. Nothing changes for them until you save."
      // A stray press beside the dialog must not cost what was typed.
      onKey={({ key }) => key === "Escape" && !saving && cancel()}
      footer={
        <>
          {notice && (
            <div className="profile-edit-notice">
              <Alert tone="warning">{notice}</Alert>
            </div>
          )}
          <Button variant="ghost" disabled={saving} onClick={cancel}>
            Cancel
          </Button>
          <Button
            variant="primary"
            icon={<Check />}
            busy={saving}
            busyIcon={<Check />}
            disabledReason={firstError(errors)}
            onClick={save}
          >
            Save
          </Button>
        </>
      }
    >
      <div className="profile-edit" style={accentStyle(draft.accent)}>
        <PillTabs label="Profile fields" idPrefix="profile-edit" tabs={TABS} active={tab} onSelect={setTab} />
        <div {...panel("page")}>
          <Picture {...picture} />
          <PageFields {...fields} />
        </div>
        <div {...panel("links")}>
          <LinkFields {...fields} />
        </div>
        <div {...panel("socials")}>
          <SocialFields {...fields} />
        </div>
      </div>
    </Dialog>
  );
}

/** Why the draft cannot be saved, to be told at the "Save" button: the field may be on a tab that is not shown. */
const firstError = ({ displayName, bio, accent, links, socials }: DraftErrors): string | undefined =>
  displayName ?? bio ?? accent ?? Object.values({ ...links, ...socials })[0];

/** The profile picture. It is no part of the draft, as a change of it takes effect at once. */
function Picture({ avatar, onAvatarPreview, onNotice }: PictureProps) {
  const saving = useAccountStore((state) => state.profileSaving);
  const { setAvatar, clearAvatar } = useAccountStore.getState();
  const [choosing, setChoosing] = useState(false);

  async function choose() {
    onNotice(undefined);
    setChoosing(true);
    try {
      const picked = await window.velmora?.pickImageFile();
      if (!picked) return;
      const { dataUrl, bytes } = await resizeToAvatar(picked.dataUrl);
      onAvatarPreview(dataUrl);
      const outcome = await setAvatar(bytes, "image/jpeg");
      if (outcome.ok) return;
      onAvatarPreview(undefined);
      onNotice(outcome.message);
    } catch (error) {
      onNotice(errorMessage(error, "That picture could not be used."));
    } finally {
      setChoosing(false);
    }
  }

  async function remove() {
    onAvatarPreview(undefined);
    const outcome = await clearAvatar();
    onNotice(outcome.ok ? undefined : outcome.message);
  }

  return (
    <div className="profile-picture">
      <Avatar image={avatar} size={96}>
        <UserRound size={36} />
      </Avatar>
      <div className="vl-actions profile-picture-actions">
        <Button icon={<Upload />} busy={choosing} busyIcon={<Upload />} disabled={saving} onClick={choose}>
          {avatar ? "Change picture" : "Add a picture"}
        </Button>
        {avatar && (
          <Button variant="ghost" icon={<Trash2 />} disabled={choosing || saving} onClick={remove}>
            Remove
          </Button>
        )}
      </div>
      <p className="vl-field-hint">
        Velmora crops it square and sends a 512 by 512 copy. A picture takes effect as soon as you choose it.
      </p>
    </div>
  );
}
