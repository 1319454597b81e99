import type { AccountGraph } from "#core/online/index.ts";
import type { ClipRecord, ListedClip } from "#model/clip.ts";
import type { Services } from "./services.ts";

/** A clip of the cloud library belongs to an account; nobody else may see or use it. */

export const mayUse = (account: AccountGraph | undefined, clip: ListedClip | undefined): boolean =>
  !clip?.cloudSource || clip.cloudSource.accountId === account?.session.accountId;

export function assertMayUse(
  account: AccountGraph | undefined,
  clip: ListedClip | undefined,
  verb = "open",
): void {
  if (mayUse(account, clip)) return;
  throw new Error(
    account ? "Sign in to the account that owns this cloud clip." : `Sign in to ${verb} this cloud clip.`,
  );
}

/** Where everything that is made for the clip goes. */
export const clipFolderOf = (
  { vault, remote }: Pick<Services, "vault" | "remote">,
  clip: ClipRecord,
): string => (clip.cloudSource && remote ? remote.directoryFor(clip) : vault.directoryFor(clip.id));
