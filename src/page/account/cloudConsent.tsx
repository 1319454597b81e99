/*
 * Asks for consent before cloud sync is turned on, telling what is sent, where it is stored and
 * how long it is kept. The dialog stands for as long as the store holds a consent prompt, which
 * may name a clip to be posted. The ticked options live in the dialog until its main button hands
 * them to enableCloudSync all at once. The two exported labels also name the toggles in the
 * account settings, so both places show the words that were consented to.
 */
import { Check, X } from "lucide-react";
import { type ReactNode, useState } from "react";
import type { ListedClip } from "#model/clip.ts";
import { wasRecordedDuring } from "#model/trades.ts";
import { countClips } from "../logic/clipFacts.ts";
import { formatMegabytes } from "../logic/formats.ts";
import { SYNC_BUTTON } from "../logic/posting.ts";
import {
  type ConsentChoice,
  type ConsentPrompt,
  isRemoteClip,
  useAccountStore,
  useShowsTrader,
  useVelmoraStore,
} from "../store/index.ts";
import { Button, Dialog } from "../ui/index.ts";
import "./cloud.css";

/** People consent to these words: whoever changes them raises the store's `COPY_VERSION`. */
export const AUTO_UPLOAD_LABEL = "Sync new clips automatically";
/**
 * Quoted in NEVER_SENT as well, so that the promise there names the checkbox exactly as it is
 * written below.
 */
export const MEDIA_TRACKS_LABEL = "Include webcam and microphone tracks";

/**
 * Facts uses each sentence as its React key, so no two in a list may be the same.
 */
const SENT = [
  "The finished clip video (the recording of the window you chose, after the trade ended).",
  "A thumbnail.",
  "Trade details Velmora reads from your screen, also while you trade: ticker, direction, size, prices, levels, times, and profit or loss as shown on the chart.",
  "Clip length, resolution and format, and any title, notes or tags you add.",
  "Exports you choose to render in the cloud, and for them the whole recording with camera and sound.",
];
const NEVER_SENT = [
  "The live recording buffer, or any video before its clip is finished.",
  `Webcam or microphone tracks, unless you turn on "${MEDIA_TRACKS_LABEL}" below or export in the cloud.`,
  "File paths, folder names, or any file that is not part of the clip.",
  "Your clips are never used for advertising, never shared with other users, and never used to train models.",
];

/**
 * Without a prompt the dialog is unmounted and its choice is lost with it, so the next prompt
 * starts from the presets again.
 */
export function CloudConsentHost() {
  const prompt = useAccountStore((state) => state.consentPrompt);
  return prompt && <CloudConsentDialog prompt={prompt} />;
}

function CloudConsentDialog({ prompt: { clipId, goOn } }: { prompt: ConsentPrompt }) {
  const library = useVelmoraStore((state) => state.boot?.clips) ?? [];
  // Clips of other computers are left out of the number and the size offered for upload. The clip
  // to be posted is looked up in the whole library instead.
  const clips = library.filter((clip) => !isRemoteClip(clip));
  // While older clips are still to come, the number and size would be too low, so the option says
  // that it is counting.
  const isReading = useVelmoraStore((state) => (state.boot?.olderClips ?? 0) > 0);
  const pending = useAccountStore((state) => state.consentSubmitting);
  const othersSignedIn = useAccountStore((state) => state.section?.cloud.others_signed_in) ?? [];
  // Clips recorded while another account was signed in. They stay in the total and are pointed out
  // beside it, so that nobody uploads them unawares.
  const others = clips.filter((clip) => wasRecordedDuring(clip, othersSignedIn)).length;
  /** "Post" was pressed for a video with the trader's face or voice, which a consent to the chart alone does not cover. */
  const postsTrader = useShowsTrader(library.find(({ id }) => id === clipId)) && goOn !== undefined;
  const { closeCloudConsent, enableCloudSync } = useAccountStore.getState();
  // Presets for the moment the dialog opens; from then on the checkboxes decide. Existing clips
  // start unticked, so they go up only when asked for.
  const [choice, setChoice] = useState<ConsentChoice>({
    autoUpload: true,
    mediaTracks: postsTrader,
    uploadExisting: false,
  });

  // Called as a function and not used as a component: a component defined in here would be a new
  // type on each render, and its checkbox would be mounted anew and lose the focus. The key names
  // both the field shown and the field changed. "|| undefined" leaves the attribute out, where
  // false would be written as the text "false".
  const option = (key: keyof ConsentChoice, label: string, description: string) => (
    <label className="cloud-option">
      <input
        type="checkbox"
        // It is ticked already, and a small window would not show it.
        data-autofocus={(postsTrader && key === "mediaTracks") || undefined}
        checked={choice[key]}
        onChange={(event) => setChoice({ ...choice, [key]: event.target.checked })}
      />
      <strong>{label}</strong>
      <span>{description}</span>
    </label>
  );

  // While the consent is being submitted, "Not now" is disabled and the main button is busy.
  return (
    <Dialog
      title="Turn on cloud sync?"
      description="Cloud sync uploads finished clips from this computer to your Velmora cloud library so you can search them from any device and keep completed cloud renders. It is off until you turn it on, and you can turn it off at any time."
      size="large"
      className="cloud-consent"
      footer={
        <>
          <Button variant="ghost" disabled={pending} onClick={closeCloudConsent}>
            Not now
          </Button>
          <Button variant="primary" busy={pending} onClick={() => enableCloudSync(choice)}>
            Turn on cloud sync
          </Button>
        </>
      }
    >
      <div className="cloud-consent-facts">
        <Facts title="What is sent" icon={<Check />} facts={SENT} />
        <Facts title="What is never sent" icon={<X />} facts={NEVER_SENT} />
        <section>
          <h3>Where it is stored</h3>
          <p>
            Google Cloud servers in the United States (us-east1), in a private bucket under your account. Only
            you can open your clips. Velmora support can see that a clip exists and how large it is; opening a
            clip requires your request and is logged.
          </p>
        </section>
        <section>
          <h3>How long it is kept</h3>
          <p>
            Cloud clips are kept while your subscription is active. If your subscription ends, cloud clips are
            kept for 30 days and then deleted; we email you before that happens. Clips on this computer are
            never deleted by Velmora.
          </p>
        </section>
      </div>
      <fieldset className="cloud-options" aria-label="Cloud sync options">
        {option(
          "autoUpload",
          AUTO_UPLOAD_LABEL,
          `Upload each new clip when it finishes. Off: clips stay local until you choose "${SYNC_BUTTON}" in the editor.`,
        )}
        {option(
          "mediaTracks",
          MEDIA_TRACKS_LABEL,
          `${postsTrader ? "The video that you post has your face or voice in it, and needs this." : "Off by default."} When on, camera video and audio recorded with a clip are uploaded together with it.`,
        )}
        {option(
          "uploadExisting",
          "Upload my existing clips",
          isReading
            ? "Still counting your older clips…"
            : `${countClips(clips.length)}, about ${formatMegabytes(estimateBytes(clips))}.${tellOthers(others)}`,
        )}
      </fieldset>
    </Dialog>
  );
}

/**
 * Begins with a space because it follows a full stop. 0 gives nothing, 1 gives "1 of them was
 * recorded…" and 3 gives "3 of them were recorded…".
 */
const tellOthers = (clips: number): string =>
  clips === 0 ? "" : ` ${clips} of them ${clips === 1 ? "was" : "were"} recorded under another account.`;

const Facts = ({ title, icon, facts }: { title: string; icon: ReactNode; facts: string[] }) => (
  <section>
    <h3>{title}</h3>
    <ul>
      {facts.map((fact) => (
        <li key={fact}>
          {icon}
          {fact}
        </li>
      ))}
    </ul>
  </section>
);

/**
 * Takes the source's size, else that of the last export, else 0. Three clips with a source of 40
 * MB, only an export of 10 MB, and neither come to 50 MB, so clips of unknown size make the sum
 * too low.
 */
const estimateBytes = (clips: readonly ListedClip[]): number =>
  clips.reduce((sum, clip) => sum + (clip.vault?.sourceBytes ?? clip.lastExport?.fileBytes ?? 0), 0);
