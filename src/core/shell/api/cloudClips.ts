import type { AccountGraph } from "#core/account/layer/index.ts";
import type { ClipRecord } from "#model/clip.ts";

/** A clip of the cloud library belongs to an account; nobody else may see or use it. */

export const mayUse = (account: AccountGraph | undefined, clip: ClipRecord | undefined): boolean =>
  !clip?.cloudSource || clip.cloudSource.accountId === account?.session.accountId;

export function assertMayUse(
  account: AccountGraph | undefined,
  clip: ClipRecord | undefined,
  verb = "open",
): void {
  if (mayUse(account, clip)) return;
  throw new Error(
    account ? "Sign in to the account that owns this cloud clip." : `Sign in to ${verb} this cloud clip.`,
  );
}
