import { create } from "zustand";
import { useAccountStore } from "../../store/index.ts";
import { type BroadcastDraft, emptyDraft } from "./draft.ts";

interface ComposerState {
  draft: BroadcastDraft;
  /** A new object with every change: a look-up's answer is dropped also when the change is taken back. */
  recipients: { typed: string };
  /** Why the last send failed, or that it may not have. */
  sendError: string | null;
}

export const blankMessage = (): ComposerState => ({
  draft: emptyDraft(),
  recipients: { typed: "" },
  sendError: null,
});

/** The message being written, which outlives a look at another tab and ends with the sign-in. */
export const useComposerStore = create(blankMessage);

useAccountStore.subscribe(({ section }, { section: before }) => {
  const isSomebodyElse = section?.account.safe_profile?.id !== before?.account.safe_profile?.id;
  if (isSomebodyElse || section?.session.state === "none") useComposerStore.setState(blankMessage());
});
