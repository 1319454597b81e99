import { create } from "zustand";
import { onStaffChange } from "../staffCommands.ts";
import { type BroadcastDraft, emptyDraft } from "./draft.ts";

interface ComposerState {
  draft: BroadcastDraft;
  /** As typed. */
  recipients: string;
}

const blank = (): ComposerState => ({ draft: emptyDraft(), recipients: "" });

/** The message being written, which outlives a look at another tab. */
export const useComposerStore = create(blank);

onStaffChange(() => useComposerStore.setState(blank()));
