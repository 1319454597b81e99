import { z } from "zod";
import type { ListedClip } from "#model/clip.ts";
import { wasRecordedDuring } from "#model/trades.ts";

/** Whose clips are whose: an account's new ones may be uploaded without being chosen. */

const signInSchema = z.object({ account_id: z.string(), since: z.string(), until: z.string().nullable() });
export const signInsSchema = z.array(signInSchema);
/** Who was signed in when, the latest last. A sign-in that runs out goes on until somebody signs out or in. */
export type SignIns = z.infer<typeof signInsSchema>;

const MOST_SIGN_INS = 100;

/** Whoever is signed in, or was until the sign-in ran out. */
export const accountOf = (signIns: SignIns): string | null => {
  const last = signIns.at(-1);
  return last?.until === null ? last.account_id : null;
};

export const signedOut = (signIns: SignIns, now: string): SignIns =>
  signIns.map((signIn) => ({ ...signIn, until: signIn.until ?? now }));

export function signedIn(signIns: SignIns, account_id: string, now: string): SignIns {
  if (accountOf(signIns) === account_id) return signIns;
  const all = [...signedOut(signIns, now), { account_id, since: now, until: null }];
  if (all.length <= MOST_SIGN_INS) return all;
  const [first, second, ...later] = all as [SignIns[0], SignIns[0], ...SignIns];
  // Nobody's: what was recorded then waits until it is chosen.
  return [{ ...second, account_id: "", since: first.since }, ...later];
}

export const signInsOfOthers = (signIns: SignIns, accountId: string | null): SignIns =>
  signIns.filter(({ account_id }) => account_id !== accountId);

/** Whether all that the clip shows was recorded here since then, and nothing of it while another account was signed in. */
export const isNewClip = (
  clip: Pick<ListedClip, "merge" | "openedAt" | "closedAt" | "isFound">,
  accountId: string,
  since: string,
  signIns: SignIns,
): boolean =>
  !clip.isFound &&
  (clip.merge?.parts ?? [clip]).every(({ closedAt }) => closedAt >= since) &&
  !wasRecordedDuring(clip, signInsOfOthers(signIns, accountId));
