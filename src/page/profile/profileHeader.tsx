import { Check, ExternalLink, Link, Pencil } from "lucide-react";
import { PROFILE_LIMITS, type ProfileView, SOCIAL_PLATFORMS } from "#contract/account/profile.ts";
import { Avatar, initialOf } from "../account/avatar.tsx";
import { useAccountStore } from "../store/index.ts";
import { Button } from "../ui/index.ts";
import { counted, linkHostLabel } from "./labels.ts";
import { SOCIAL_LABELS, SocialGlyph } from "./socialGlyph.tsx";

interface ProfileHeaderProps {
  profile: ProfileView;
  avatar: string | null | undefined;
  copied: boolean;
  onEdit: () => void;
  onCopy: (link: string) => void;
}

export function ProfileHeader({ profile, avatar, copied, onEdit, onCopy }: ProfileHeaderProps) {
  const openProfilePage = useAccountStore((state) => state.openProfilePage);
  const { display_name, handle, public_url, posted_count, total_views } = profile;
  const bio = profile.bio.trim();
  const links = profile.links
    .filter(({ title, url }) => title.trim() && url.trim())
    .slice(0, PROFILE_LIMITS.links);

  return (
    <header className="profile-header">
      <div className="profile-banner" />
      <Avatar image={avatar} size={104}>
        {initialOf(display_name) ?? initialOf(handle) ?? "•"}
      </Avatar>
      <div className="profile-name">
        <h1>{display_name.trim() || "Your profile"}</h1>
        <p className="vl-muted">
          <span className="vl-selectable">{handle ? `@${handle}` : "No username yet"}</span>
          <span className="vl-num">
            {counted(posted_count, "clip")} · {counted(total_views, "view")}
          </span>
        </p>
      </div>
      <div className="vl-actions profile-header-actions">
        <Button icon={<Pencil />} data-tour="profile-edit" onClick={onEdit}>
          Edit profile
        </Button>
        {public_url && (
          <Button icon={copied ? <Check /> : <Link />} onClick={() => onCopy(public_url)}>
            Copy link
          </Button>
        )}
        <Button
          icon={<ExternalLink />}
          disabledReason={
            handle ? undefined : "Choose a username on the Velmora website to get a page address."
          }
          onClick={openProfilePage}
        >
          Open profile
        </Button>
      </div>
      {bio && <p className="profile-bio vl-selectable">{bio}</p>}
      <ul className="profile-links">
        {links.map(({ title, url }, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a link may stand twice
          <li key={position} className="profile-link">
            {title}
            <span className="vl-muted">{linkHostLabel(url)}</span>
          </li>
        ))}
        {SOCIAL_PLATFORMS.map((platform) => {
          const name = profile.socials[platform]?.trim();
          return (
            name && (
              <li key={platform} title={`${SOCIAL_LABELS[platform]}: ${name}`}>
                <SocialGlyph platform={platform} />
                <span className="vl-visually-hidden">: {name}</span>
                {platform === "discord" && <span aria-hidden>{name}</span>}
              </li>
            )
          );
        })}
      </ul>
    </header>
  );
}
