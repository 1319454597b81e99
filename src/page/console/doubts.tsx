import { create } from "zustand";
import type { DeveloperCommand } from "#contract/account/commands.ts";
import { unclearOutcome } from "#contract/account/staff.ts";
import { browserStorage } from "../logic/browserStorage.ts";
import { Alert, Button } from "../ui/index.ts";
import type { DeveloperPanel } from "./developerStore.ts";
import type { Reply } from "./staffCommands.ts";
import { bringIntoView, timeOfReading } from "./widgets/panelStates.tsx";

/** A refund or a mail without a clear answer. */
interface Doubt {
  what: string;
  at: number;
  message: string;
}

const STORAGE_KEY = "velmora.staff.doubts";

/**
 * What may have been carried out, or may still be, by the account or "mails". The service would do it a second time, so
 * nothing of its kind is sent until the operator has looked.
 */
export const useDoubts = create<Record<string, Doubt>>(() => {
  try {
    return JSON.parse(browserStorage()?.getItem(STORAGE_KEY) ?? "{}");
  } catch {
    return {};
  }
});

useDoubts.subscribe((doubts) => {
  try {
    browserStorage()?.setItem(STORAGE_KEY, JSON.stringify(doubts));
  } catch {
    // Without a storage they are only forgotten at a restart.
  }
});

function settle(subject: string): void {
  const { [subject]: _, ...others } = useDoubts.getState();
  useDoubts.setState(others, true);
}

/** Whatever is sent is in doubt until its answer comes, as a quit may keep that away. */
export async function sendOnce<Answer>(
  subject: string,
  what: string,
  command: DeveloperCommand,
  send: () => Promise<Reply<Answer>>,
): Promise<Reply<Answer>> {
  const doubt = { [subject]: { what, at: Date.now(), message: unclearOutcome(command)! } };
  useDoubts.setState(doubt);
  const reply = await send();
  if (!reply.ok && reply.isUnclear) useDoubts.setState(doubt);
  else settle(subject);
  return reply;
}

/** The operator ends the doubt, once the panel that would tell of it has been read again. */
export function DoubtNotice({ subject, panel }: { subject: string; panel: DeveloperPanel }) {
  const doubt = useDoubts((doubts) => doubts[subject]);
  if (!doubt) return null;
  const isReadSince = !panel.loading && !panel.error && (panel.loadedAt ?? 0) > doubt.at;
  const checked = isReadSince && (
    <Button size="small" onClick={() => settle(subject)}>
      I have checked
    </Button>
  );
  return (
    <div ref={bringIntoView}>
      <Alert tone="error" title={`${doubt.what}, ${timeOfReading(doubt.at)}`} action={checked}>
        {doubt.message}
      </Alert>
    </div>
  );
}
