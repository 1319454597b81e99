import { join } from "node:path";
import { z } from "zod";
import { type CloudConsent, cloudConsentSchema, safeProfileSchema } from "#contract/account/section.ts";
import {
  describeError,
  type Logger,
  quarantineFile,
  readFileOrNull,
  removeFile,
  SerialQueue,
  systemClock,
  writeFileAtomic,
} from "#core/common/index.ts";

const cacheSchema = z.object({
  version: z.literal(1),
  /** Whom everything here is about, the consent included. */
  account_id: z.string().nullable(),
  safe_profile: safeProfileSchema.nullable(),
  cloud: z.object({ server_sync_enabled: z.boolean(), retention_ends_at: z.string().nullable() }),
  /** Given on this computer; no answer of the service ever sets it. */
  consent: cloudConsentSchema.nullable(),
  /** The consents of accounts that have signed out, by account id. */
  earlier_consents: z.record(z.string(), cloudConsentSchema.nullable()).default({}),
  fetched_at: z.string().nullable(),
});
export type AccountFacts = z.infer<typeof cacheSchema>;

export const NO_FACTS: AccountFacts = {
  version: 1,
  account_id: null,
  safe_profile: null,
  cloud: { server_sync_enabled: false, retention_ends_at: null },
  consent: null,
  earlier_consents: {},
  fetched_at: null,
};

/** The last known facts of an account, for a start without a network. The file is read once; then memory is the truth. */
export class AccountCache {
  facts = NO_FACTS;
  private readonly path: string;
  private readonly lane = new SerialQueue();
  private loaded?: Promise<void>;

  constructor(
    directory: string,
    private readonly logger: Logger,
  ) {
    this.path = join(directory, "account-state.json");
  }

  load(): Promise<void> {
    this.loaded ??= this.read();
    return this.loaded;
  }

  consentOf(accountId: string): CloudConsent | null {
    const { account_id, consent, earlier_consents } = this.facts;
    return (accountId === account_id && consent) || (earlier_consents[accountId] ?? null);
  }

  /** The new facts hold at once, also if they cannot be written. Never fails. */
  replace(facts: Omit<AccountFacts, "earlier_consents">): Promise<void> {
    const { account_id } = this.facts;
    const { [facts.account_id ?? ""]: _, ...earlier_consents } = this.facts.earlier_consents;
    if (account_id !== null && account_id !== facts.account_id)
      earlier_consents[account_id] = this.consentOf(account_id);
    return this.hold({ ...facts, earlier_consents });
  }

  /** The account has signed out. Whoever comes back finds their consent again. */
  putConsentAside(): Promise<void> {
    const { account_id, earlier_consents } = this.facts;
    const aside = account_id === null ? {} : { [account_id]: this.consentOf(account_id) };
    return this.hold({ ...this.facts, consent: null, earlier_consents: { ...earlier_consents, ...aside } });
  }

  private hold(facts: AccountFacts): Promise<void> {
    const { account_id, consent } = this.facts;
    const isAnother = account_id !== null && account_id !== facts.account_id;
    this.facts = facts;
    return this.lane.run(async () => {
      try {
        await writeFileAtomic(this.path, `${JSON.stringify(this.facts, null, 2)}\n`);
      } catch (error) {
        this.logger.warn("account_state_write_failed", { error: describeError(error) });
        // The old file would bring a withdrawn consent back at the next start. Without a file the user is
        // asked again.
        if (!isAnother && isWithdrawn(consent, facts.consent)) await removeFile(this.path).catch(() => {});
      }
    });
  }

  /** Resolves when every write that was asked for so far has ended. */
  settled(): Promise<void> {
    return this.lane.run(async () => {});
  }

  private async read(): Promise<void> {
    const bytes = await readFileOrNull(this.path).catch((error) => {
      this.logger.warn("account_state_read_failed", { error: describeError(error) });
    });
    if (!bytes) return;
    try {
      this.facts = cacheSchema.parse(JSON.parse(bytes.toString()));
    } catch (error) {
      const quarantined = (await quarantineFile(this.path, systemClock)) !== null;
      this.logger.warn("account_state_cache_invalid", { error: describeError(error), quarantined });
    }
  }
}

const isWithdrawn = (before: CloudConsent | null, now: CloudConsent | null): boolean =>
  before !== null &&
  (now === null ||
    (before.media_tracks_enabled && !now.media_tracks_enabled) ||
    (before.auto_upload && !now.auto_upload));
