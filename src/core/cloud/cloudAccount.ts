import type { AccountApiClient } from "#core/account/index.ts";

/** The account layer, as far as renders and downloads need it. */
export interface CloudAccount {
  directory: string;
  api: Pick<AccountApiClient, "call" | "origin" | "serviceTime">;
  session: { readonly accountId: string | null; readonly isLeaving?: boolean };
}
