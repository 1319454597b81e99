/*
 * Draws the account part of the settings: which installation this is, whether finished clips go to
 * the cloud, and a fixed table of what leaves the computer. All that varies comes from the account
 * store; until it has a section, one card stands in for the rest. Nothing is kept here: presses
 * and toggles go to the store, and the cards change when its section does.
 */
import { Fragment } from "react";
import type { AccountSection } from "#contract/account/section.ts";
import { isSignedIn, useAccountStore } from "../store/index.ts";
import { Button, Card, ToggleSetting } from "../ui/index.ts";
import { AUTO_UPLOAD_LABEL, MEDIA_TRACKS_LABEL } from "./cloudConsent.tsx";
import "./cloud.css";

/**
 * Shown while there is no section and the store gives no reason for its absence either.
 */
const STARTING =
  "The account service is starting. Recording, the library, the editor and exporting are unaffected.";
/**
 * Fallback for a session_only sign-in whose section brings no persistence_reason of its own.
 */
const NOT_STORED =
  "Your sign-in cannot be stored securely on this computer, so you will sign in again next launch.";

const OFF = "Off — finished clips are not added to your cloud library.";
/**
 * Takes the place of OFF when the cloud state has asks_anew set. The consent banner in banners.ts
 * says the same at greater length, so a change to one has to be carried over to the other.
 */
const ENDED_ELSEWHERE =
  "Off on this computer — it was switched off on another one, or these settings come from there or from a backup. The clips of this one wait for your consent.";

/** The whole of it. What other screens say of a part has to agree. */
const WHAT_LEAVES = [
  [
    "While signed in",
    "This computer's name; your trades as you make them, with ticker, direction, size, prices, levels and result; and that you export a clip.",
  ],
  ["Cloud sync", "Finished clips with their edits; your camera and its sound only if you include them."],
  ["Cloud exports", "The clip's whole recording, with your camera and its sound."],
  [
    "Posts",
    "The video under your profile's name, with the trade's result, size and levels, for everybody to see.",
  ],
] as const;

export function AccountSettings() {
  const section = useAccountStore((state) => state.section);
  const unavailable = useAccountStore((state) => state.unavailable);
  // Past this line the section is known to exist, which the destructuring and the spread into
  // CloudSync below rely on.
  if (!section) return <Card title="Account" description={unavailable ?? STARTING} />;
  // The label falls back by "||", so an empty one also reads "This computer".
  const { installation_label, persistence, persistence_reason } = section.session;
  return (
    <>
      <Card title="Installation">
        <dl className="account-facts">
          <dt>This installation</dt>
          <dd>
            {installation_label || "This computer"}
            {persistence === "session_only" && <p className="vl-muted">{persistence_reason ?? NOT_STORED}</p>}
          </dd>
        </dl>
      </Card>
      <CloudSync {...section} />
      <Card title="What leaves this computer">
        <dl className="account-facts">
          {WHAT_LEAVES.map(([when, what]) => (
            <Fragment key={when}>
              <dt>{when}</dt>
              <dd>{what}</dd>
            </Fragment>
          ))}
        </dl>
      </Card>
    </>
  );
}

/**
 * Takes the section's own fields as props, so the same object can go straight to isSignedIn. While
 * sync is off it offers just the way in; the toggles belong to the consent and appear once sync is
 * on.
 */
function CloudSync(section: AccountSection) {
  const { cloud } = section;
  // Actions are read without a subscription, since what changes on screen arrives through the
  // props.
  const { openCloudConsent, updateCloudPreferences, exitLocalOnly, send } = useAccountStore.getState();
  // Turning on opens the consent dialog instead of switching sync on directly. Someone who is not
  // signed in is sent to sign in first.
  if (!cloud.sync_enabled) {
    return (
      <Card title="Cloud sync" description={cloud.asks_anew ? ENDED_ELSEWHERE : OFF}>
        {isSignedIn(section) ? (
          <Button variant="primary" onClick={() => openCloudConsent()}>
            Turn on cloud sync
          </Button>
        ) : (
          <Button variant="primary" onClick={exitLocalOnly}>
            Sign in to turn on cloud sync
          </Button>
        )}
      </Card>
    );
  }
  // Counts of 12, 3, 1 and 0 read "12 synced, 3 queued, 1 uploading, 0 need attention". Paused
  // clips are not among them; they have a banner.
  const { synced, queued, uploading, error } = cloud.sync_summary;
  // Both toggles compare with true, so a missing consent shows as off. Each sends its own field
  // alone and leaves the other preference out of the update.
  return (
    <Card
      title="Cloud sync"
      description={`On — ${synced} synced, ${queued} queued, ${uploading} uploading, ${error} need attention.`}
      actions={<Button onClick={() => send({ type: "account.cloud.disable" })}>Turn off cloud sync</Button>}
    >
      <p className="cloud-sync-note">
        Turning off cloud sync stops new cloud-library uploads; enabled cloud rendering can still upload
        temporary source files. Your cloud library keeps the clips already uploaded; delete them from the Clip
        library if you want them removed. What you have posted stays public until you delete it from your
        profile.
      </p>
      <ToggleSetting
        label={AUTO_UPLOAD_LABEL}
        checked={cloud.consent?.auto_upload === true}
        onChange={(auto_upload) => updateCloudPreferences({ auto_upload })}
      />
      <ToggleSetting
        label={MEDIA_TRACKS_LABEL}
        description="Off: no more of your camera and its sound is synced; what your cloud library and your posts have of them stays there. On: both are uploaded with your clips."
        checked={cloud.consent?.media_tracks_enabled === true}
        onChange={(media_tracks_enabled) => updateCloudPreferences({ media_tracks_enabled })}
      />
    </Card>
  );
}
