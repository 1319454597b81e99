import { ACCOUNT_CONTRACT_VERSION } from "#contract/account/errors.ts";
import type { AccountBootstrapSection } from "#contract/desktopApi.ts";
import type { AccountState } from "#core/account/index.ts";
import { systemSleep } from "#core/common/index.ts";

const ACCOUNT_BOOTSTRAP_TIMEOUT_MS = 750;

const unavailable = (reason: string) =>
  ({ status: "unavailable", version: ACCOUNT_CONTRACT_VERSION, reason }) as const;

/** The page's first answer does not wait long for the account, and never fails for it; events fill in what is late. */
export async function buildAccountBootstrapSection(
  state: Pick<AccountState, "hydrate"> | undefined,
): Promise<AccountBootstrapSection> {
  if (!state)
    return unavailable(
      "The account service did not start, so cloud sync is unavailable. Recording, editing and exporting on this computer are unaffected.",
    );
  const answered = new AbortController();
  try {
    const section = await Promise.race([
      state.hydrate(),
      systemSleep(ACCOUNT_BOOTSTRAP_TIMEOUT_MS, answered.signal),
    ]);
    if (section) return { status: "ready", ...section };
    return unavailable(
      "The account service is still starting. Your clips and exports are unaffected; this section fills in on its own.",
    );
  } catch {
    return unavailable(
      "The account service could not be read on this launch. Your clips and exports are unaffected; sign-in state fills in on its own.",
    );
  } finally {
    answered.abort();
  }
}
