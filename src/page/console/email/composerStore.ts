import { create } from "zustand";
import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { BroadcastRow, RowPage, Unchecked } from "#contract/account/staffAnswers.ts";
import { browserStorage } from "../../logic/browserStorage.ts";
import type { AuditFields } from "../auditTrail.ts";
import { sendOnce } from "../doubts.tsx";
import { whyNotYet } from "../ground.ts";
import { sendStaffCommand } from "../staffCommands.ts";
import { type BroadcastDraft, emptyDraft } from "./draft.ts";
import { EMAIL_HISTORY_PANEL, FIRST_PAGE, lastGoneOut } from "./history.ts";

/** What is written, as it was at one moment. Each change puts a new object in the place of what it changes. */
interface Written {
  draft: BroadcastDraft;
  recipients: { typed: string };
}

interface ComposerState extends Written {
  audit: AuditFields;
  isSending: boolean;
  /** What was sent last, and the service's answer. */
  sent?: Written & { answer: Unchecked<BroadcastRow> };
  /** Why the last send failed. */
  refusal?: { draft: BroadcastDraft; message: string };
}

/** The mails to others, as what is in doubt. */
export const MAILS = "mails";

const NO_REASON: AuditFields = { reason: "", ticketId: "" };

const blankMessage = (): ComposerState => ({
  draft: emptyDraft(),
  recipients: { typed: "" },
  audit: NO_REASON,
  isSending: false,
});

/**
 * The message is kept, as quitting does not ask whether it may be lost. Its recipients are not, whose addresses anybody could
 * read there.
 */
const STORAGE_KEY = "velmora.mail.unsent";

/** The message that is being written, and what came of it. It is there again after a restart. */
export const useComposerStore = create(() => keptMessage() ?? blankMessage());

useComposerStore.subscribe((message) => {
  try {
    if (hasGoneOut(message)) browserStorage()?.removeItem(STORAGE_KEY);
    else browserStorage()?.setItem(STORAGE_KEY, JSON.stringify({ draft: message.draft }));
  } catch {
    // Without a storage the message is only not there at the next start.
  }
});

function keptMessage(): ComposerState | undefined {
  try {
    const kept = browserStorage()?.getItem(STORAGE_KEY);
    return kept ? { ...blankMessage(), ...JSON.parse(kept) } : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Sends the message as it stands, to others only if none has gone out that the operator doesn't know of. What came of it
 * is noted here, also when the composer has gone by then. False if the operator has to look again first.
 */
export async function sendMessage(
  command: Extract<DeveloperCommand, { type: "developer.email.send" }>,
): Promise<boolean> {
  const { draft, recipients } = useComposerStore.getState();
  const isLive = !command.test_only;
  const change = useComposerStore.setState;
  const refuse = (message: string) => change({ isSending: false, refusal: { draft, message } });

  change({ isSending: true, refusal: undefined });
  if (command.recipients.length === 0) {
    refuse("Add at least one recipient.");
    return true;
  }
  const obstacle =
    isLive &&
    (await whyNotYet<RowPage<BroadcastRow>>(
      EMAIL_HISTORY_PANEL,
      FIRST_PAGE,
      (page) => lastGoneOut(page)?.id,
      { canWait: false },
    ));
  if (obstacle) {
    refuse(obstacle);
    return false;
  }
  if (isLive) change({ sent: undefined });
  const send = () => sendStaffCommand<BroadcastRow>(command);
  const reply = await (isLive ? sendOnce(MAILS, command.document.subject, command, send) : send());
  if (reply.ok)
    change({ isSending: false, sent: { draft, recipients, answer: reply.payload }, audit: NO_REASON });
  else if (isLive && reply.isUnclear) change({ isSending: false });
  else refuse(reply.message);
  return true;
}

/** It has gone out to others, and was not changed since. */
const hasGoneOut = ({ draft, recipients, sent }: ComposerState): boolean =>
  sent?.answer.test_only === false && sent.draft === draft && sent.recipients === recipients;

/** Whoever leaves a message that has gone out finds an empty one on return. */
export function leaveMessage(): void {
  if (hasGoneOut(useComposerStore.getState())) useComposerStore.setState(blankMessage(), true);
}
