import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { useDeveloperStore } from "./developerStore.ts";
import type { Maybe } from "./formats.ts";

/**
 * No refund and no mail rests on old answers: what it rests on is read once more here, right before it goes. Answers why
 * that has to wait for another press: by then the dialog shows what is new. Its button takes deliberate presses only, as
 * the second one of a double click would go past that.
 */
export async function whyNotYet<Answer>(
  panel: string,
  read: DeveloperCommand,
  groundOf: (answer: Maybe<Unchecked<Answer>>) => unknown,
  /** What cannot wait until its ground can be read, such as news of an outage, goes without that. */
  { canWait }: { canWait: boolean },
): Promise<string | null> {
  const { panels, load } = useDeveloperStore.getState();
  const shown = panels[panel];
  if (shown?.error && !canWait) return null;
  const reply = await load(panel, read);
  if (!reply.ok) return canWait ? UNREAD : null;
  const [before, now] = [shown?.data, reply.payload].map((answer) =>
    JSON.stringify(groundOf(answer as Maybe<Unchecked<Answer>>)),
  );
  return before === now ? null : CHANGED;
}

const CHANGED = "Nothing was sent or changed, because something new has come in meanwhile.";
const UNREAD = "Nothing was sent or changed, because it could not be checked first.";
