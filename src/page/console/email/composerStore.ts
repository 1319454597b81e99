import { create } from "zustand";
import { useAccountStore } from "../../store/index.ts";
import { type BroadcastDraft, emptyDraft } from "./draft.ts";

interface ComposerState {
  draft: BroadcastDraft;
  /**
   * Replaced by a new object with every change. By that the composer knows that a look-up is out of date, even if the
   * text is the same again.
   */
  recipients: { typed: string };
  /** Why the last send failed. Without a clear answer it says that the message may have gone out. */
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
