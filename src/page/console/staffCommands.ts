/*
 * Sends a staff command through the account store and turns each outcome into a Reply. Callers
 * tell by isUnclear whether a failed command may still have taken effect.
 */
import type { DeveloperCommand } from "#contract/account/commands.ts";
import { isStaff, NOT_STAFF_MESSAGE, unclearOutcome } from "#contract/account/staff.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { useAccountStore } from "../store/index.ts";

export type Reply<Answer = unknown> =
  | { ok: true; payload: Unchecked<Answer> }
  /** Unclear: it may have been carried out all the same. */
  | { ok: false; message: string; isUnclear: boolean };

export const useIsStaff = (): boolean => useAccountStore((state) => isStaff(state.section));

/** Never rejects. */
export async function sendStaffCommand<Answer>(command: DeveloperCommand): Promise<Reply<Answer>> {
  const account = useAccountStore.getState();
  const unclear = unclearOutcome(command);
  // A failure counts as unclear when its message is the very text that unclearOutcome gave for
  // this command, so that text must be passed on unchanged.
  const failure = (message: string) => ({ ok: false as const, message, isUnclear: message === unclear });
  // Checked before sending, so a refusal here is a definite one.
  if (!isStaff(account.section)) return failure(NOT_STAFF_MESSAGE);
  const result = await account.send(command);
  if (!result) return failure(unclear ?? "Velmora could not reach the account service.");
  switch (result.type) {
    case "error":
      return failure(result.error.message);
    case "developer-data":
      // The cast checks nothing at run time; Unchecked leaves that to the reader of the payload.
      return { ok: true, payload: result.payload as Unchecked<Answer> };
    case "developer-live-state":
      return { ok: true, payload: { state: result.state, detail: result.detail } as Unchecked<Answer> };
    default:
      return failure(unclear ?? "Velmora received an answer it did not expect.");
  }
}
