import type { DeveloperCommand } from "#contract/account/commands.ts";
import { isStaff, NOT_STAFF_MESSAGE, OUTCOME_UNKNOWN } from "#contract/account/staff.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { useAccountStore } from "../store/index.ts";

export type Reply<Answer = unknown> =
  { ok: true; payload: Unchecked<Answer> } | { ok: false; message: string };

export const useIsStaff = (): boolean => useAccountStore((state) => isStaff(state.section));

/** Never rejects. */
export async function sendStaffCommand<Answer>(command: DeveloperCommand): Promise<Reply<Answer>> {
  const account = useAccountStore.getState();
  if (!isStaff(account.section)) return { ok: false, message: NOT_STAFF_MESSAGE };
  const result = await account.send(command);
  if (!result)
    return {
      ok: false,
      message: OUTCOME_UNKNOWN[command.type] ?? "Velmora could not reach the account service.",
    };
  switch (result.type) {
    case "error":
      return { ok: false, message: result.error.message };
    case "developer-data":
      return { ok: true, payload: result.payload as Unchecked<Answer> };
    case "developer-live-state":
      return { ok: true, payload: { state: result.state, detail: result.detail } as Unchecked<Answer> };
    default:
      return { ok: false, message: "Velmora received an answer it did not expect." };
  }
}
