import { join } from "node:path";
import { z } from "zod";
import { cloudConsentSchema, safeProfileSchema } from "#contract/account/section.ts";
import {
  describeError,
  isOfOtherComputer,
  isoNow,
  type Logger,
  markOfWriter,
  quarantineFile,
  readFileOrNull,
  removeFile,
  SerialQueue,
  systemClock,
  writeFileAtomic,
} from "#core/common/index.ts";
import { accountOf, signedIn, signInsSchema } from "./newClips.ts";

const consentSchema = cloudConsentSchema.extend({
  /** When `auto_upload` was switched on, if that was later than the consent. */
  auto_upload_since: z.string().optional(),
});
export type Consent = z.infer<typeof consentSchema>;

/**
 * What was said last about an account's cloud sync on this computer: a consent; "off", of which the service has yet to hear;
 * or "over", and the trader is to be asked anew: another computer has switched it off, or the consent has come here with
 * copied settings.
 */
const wordSchema = z.union([consentSchema, z.enum(["off", "over"])]);
export type Word = z.infer<typeof wordSchema>;

const cacheSchema = z.object({
  version: z.literal(1),
  /** Whom the profile and the cloud facts are about. */
  account_id: z.string().nullable(),
  safe_profile: safeProfileSchema.nullable(),
  cloud: z.object({ server_sync_enabled: z.boolean(), retention_ends_at: z.string().nullable() }),
  /** By account id. */
  words: z.record(z.string(), wordSchema),
  sign_ins: signInsSchema,
  fetched_at: z.string().nullable(),
});
export type AccountFacts = z.infer<typeof cacheSchema>;

/** A file without `words` has one consent: that of the account that was still signed in. */
const earlierSchema = cacheSchema
  .omit({ words: true, sign_ins: true })
  .extend({ consent: cloudConsentSchema.nullable() });

export const NO_FACTS: AccountFacts = {
  version: 1,
  account_id: null,
  safe_profile: null,
  cloud: { server_sync_enabled: false, retention_ends_at: null },
  words: {},
  sign_ins: [],
  fetched_at: null,
};

/** The last known facts of an account, for a start without a network. Once the file is read, memory is the truth. */
export class AccountCache {
  facts = NO_FACTS;
  private readonly path: string;
  private readonly lane = new SerialQueue();
  /** The file tells nothing that is not known here. */
  private isKnown = false;

  constructor(
    directory: string,
    private readonly logger: Logger,
  ) {
    this.path = join(directory, "account-state.json");
  }

  /** The new facts hold at once, also if they cannot be written. Never fails. */
  change(changes: Partial<AccountFacts>): Promise<void> {
    const before = this.facts;
    this.facts = { ...before, ...changes };
    this.isKnown = true;
    const { words } = this.facts;
    return this.lane.run(async () => {
      try {
        await writeFileAtomic(this.path, `${JSON.stringify(stored(this.facts), null, 2)}\n`);
      } catch (error) {
        this.logger.warn("account_state_write_failed", { error: describeError(error) });
        // The old file would bring a withdrawn consent back at the next start. Without a file the user is
        // asked again.
        if (Object.entries(before.words).some(([id, word]) => isWithdrawn(word, words[id])))
          await removeFile(this.path).catch(() => {});
      }
    });
  }

  /** To be called where a consent may have been withdrawn since, or was given for another computer's camera. */
  askAnew(): Promise<void> {
    const words = Object.entries(this.facts.words);
    return this.change({
      words: Object.fromEntries(words.map(([id, word]) => [id, typeof word === "object" ? "over" : word])),
    });
  }

  /** Resolves when the facts are on disk as they are here, even if a backup was copied over them meanwhile. */
  async close(): Promise<void> {
    if (this.isKnown) await this.change({});
  }

  /** To be called once, before anybody asks for the facts. Answers whether the file was copied from another computer. */
  async load(): Promise<boolean> {
    const bytes = await readFileOrNull(this.path).catch((error) => {
      this.logger.warn("account_state_read_failed", { error: describeError(error) });
    });
    if (!bytes) return false;
    try {
      const file = JSON.parse(bytes.toString());
      this.facts = file?.words ? cacheSchema.parse(file) : fromEarlier(earlierSchema.parse(file));
      this.isKnown = true;
      return isOfOtherComputer(file.computer);
    } catch (error) {
      const quarantined = (await quarantineFile(this.path, systemClock)) !== null;
      this.logger.warn("account_state_cache_invalid", { error: describeError(error), quarantined });
      return false;
    }
  }
}

const isWithdrawn = (before: Word, now: Word | undefined): boolean =>
  typeof before === "object" &&
  (typeof now !== "object" ||
    (before.media_tracks_enabled && !now.media_tracks_enabled) ||
    (before.auto_upload && !now.auto_upload));

/** What the file holds: the facts, who wrote them, and `consent`, which every such file has. */
function stored(facts: AccountFacts) {
  const word = facts.words[accountOf(facts.sign_ins) ?? ""];
  return { ...facts, computer: markOfWriter(), consent: typeof word === "object" ? word : null };
}

function fromEarlier({ consent, ...facts }: z.infer<typeof earlierSchema>): AccountFacts {
  const { account_id, cloud } = facts;
  if (!account_id || !consent) return { ...facts, words: {}, sign_ins: [] };
  // Another computer may have switched sync off, and on again since.
  const words = { [account_id]: cloud.server_sync_enabled ? consent : ("over" as const) };
  return { ...facts, words, sign_ins: signedIn([], account_id, isoNow(systemClock)) };
}
