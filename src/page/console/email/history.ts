import type { BroadcastRow, RowPage, Unchecked } from "#contract/account/staffAnswers.ts";
import { useDeveloperStore } from "../developerStore.ts";
import { listOf, type Maybe } from "../formats.ts";

/** The messages that were sent, from whichever console. */
export const EMAIL_HISTORY_PANEL = "email:history";
export const FIRST_PAGE = { type: "developer.email.list", limit: 25 } as const;

export const readHistory = () => void useDeveloperStore.getState().load(EMAIL_HISTORY_PANEL, FIRST_PAGE);

/** The latest message that was not just a test. */
export const lastGoneOut = (page: Maybe<Unchecked<RowPage<BroadcastRow>>>) =>
  listOf(page?.rows).find((row) => row.test_only === false);
