import { Plus, X } from "lucide-react";
import { PROFILE_LIMITS, SOCIAL_PLATFORMS } from "#contract/account/profile.ts";
import { Button, errorProps, Field, FieldError, IconButton, Input, TextArea } from "../ui/index.ts";
import { ACCENT_SWATCHES, accentOf } from "./accent.ts";
import { type DraftErrors, type ProfileDraft, typedAddress } from "./draft.ts";
import { SOCIAL_LABELS, SocialGlyph } from "./socialGlyph.tsx";

interface FieldsProps {
  draft: ProfileDraft;
  errors: DraftErrors;
  change: (part: Partial<ProfileDraft>) => void;
}

export function PageFields({ draft, errors, change }: FieldsProps) {
  const control = (id: string, field: "displayName" | "bio" | "accent", maxLength: number) => ({
    id,
    maxLength,
    value: draft[field],
    onChange: (event: { target: { value: string } }) => change({ [field]: event.target.value }),
    ...errorProps(id, errors[field]),
  });
  return (
    <>
      <Field label="Display name" error={errors.displayName}>
        {(id) => <Input {...control(id, "displayName", PROFILE_LIMITS.displayName)} />}
      </Field>
      <Field label="Bio" hint={`${draft.bio.length}/${PROFILE_LIMITS.bio}`} error={errors.bio}>
        {(id) => <TextArea rows={3} {...control(id, "bio", PROFILE_LIMITS.bio)} />}
      </Field>
      <div className="profile-colour">
        <div>
          <h3>Colour</h3>
          <p className="vl-field-hint">
            This is your colour, not Velmora's. It tints your page and the frame around your clips.
          </p>
        </div>
        <fieldset aria-label="Accent colour">
          {ACCENT_SWATCHES.map((accent) => (
            <button
              key={accent}
              type="button"
              style={{ color: accent }}
              aria-label={accent}
              aria-pressed={accent === accentOf(draft.accent)}
              onClick={() => change({ accent })}
            />
          ))}
        </fieldset>
        <Field label="Hex" inline error={errors.accent}>
          {(id) => <Input spellCheck={false} {...control(id, "accent", "#rrggbb".length)} />}
        </Field>
        <div className="profile-colour-strip" />
      </div>
    </>
  );
}

export function LinkFields({ draft: { links }, errors, change }: FieldsProps) {
  return (
    <>
      <p className="vl-muted">
        Up to {PROFILE_LIMITS.links}. They open in the visitor's own browser, and they have to start with
        https.
      </p>
      {links.map((link, row) => {
        const id = `profile-link-${row}`;
        const error = errors.links?.[row];
        const edit = (part: Partial<typeof link>) => change({ links: links.with(row, { ...link, ...part }) });
        return (
          <div key={id} className="profile-link-row">
            <Input
              aria-label={`Link ${row + 1} title`}
              aria-describedby={error && `${id}-error`}
              placeholder="Title"
              maxLength={PROFILE_LIMITS.linkTitle}
              value={link.title}
              onChange={(event) => edit({ title: event.target.value })}
            />
            <Input
              aria-label={`Link ${row + 1} address`}
              aria-describedby={error && `${id}-error`}
              placeholder="https://"
              spellCheck={false}
              maxLength={PROFILE_LIMITS.linkUrl}
              value={link.url}
              onChange={(event) => edit({ url: typedAddress(event.target.value) })}
            />
            <IconButton
              label={`Remove link ${row + 1}`}
              onClick={() => change({ links: links.toSpliced(row, 1) })}
            >
              <X />
            </IconButton>
            <RowError id={id} error={error} />
          </div>
        );
      })}
      {links.length < PROFILE_LIMITS.links && (
        <div>
          <Button
            icon={<Plus />}
            onClick={() => change({ links: [...links, { title: "", url: "https://" }] })}
          >
            Add a link
          </Button>
        </div>
      )}
    </>
  );
}

export function SocialFields({ draft: { socials }, errors, change }: FieldsProps) {
  return (
    <>
      <p className="vl-muted">
        Just the handle. Paste a whole profile address if that is easier and Velmora takes the handle out of
        it.
      </p>
      <div className="profile-socials">
        {SOCIAL_PLATFORMS.map((platform) => (
          <div key={platform}>
            <span aria-hidden>
              <SocialGlyph platform={platform} />
            </span>
            <Input
              aria-label={SOCIAL_LABELS[platform]}
              placeholder={SOCIAL_LABELS[platform]}
              spellCheck={false}
              {...errorProps(`profile-${platform}`, errors.socials?.[platform])}
              value={socials[platform] ?? ""}
              onChange={(event) => change({ socials: { ...socials, [platform]: event.target.value } })}
            />
            <RowError id={`profile-${platform}`} error={errors.socials?.[platform]} />
          </div>
        ))}
      </div>
    </>
  );
}

const RowError = ({ id, error }: { id: string; error: string | undefined }) =>
  error && (
    <FieldError id={`${id}-error`} className="profile-row-error">
      {error}
    </FieldError>
  );
