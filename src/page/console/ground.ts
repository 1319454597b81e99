import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { useDeveloperStore } from "./developerStore.ts";
import type { Maybe } from "./formats.ts";

/**
 * Nothing that cannot be undone is done on a copy. A dialog reads what its deed rests on when it opens, and once more
 * here, right before the deed. Answers why that has to wait for another press: by then the dialog shows what is new.
 */
export async function whyNotYet<Answer>(
  panel: string,
  read: DeveloperCommand,
  groundOf: (answer: Maybe<Unchecked<Answer>>) => unknown,
  /** What cannot wait until its ground can be read, such as a lock, is done once the operator knows how old that is. */
  { canWait }: { canWait: boolean },
): Promise<string | null> {
  const { panels, load } = useDeveloperStore.getState();
  const shown = panels[panel];
  const reply = await load(panel, read);
  if (!reply.ok)
    return canWait ? UNREAD : shown?.error ? null : `${UNREAD} Press again to do it all the same.`;
  const [before, now] = [shown?.data, reply.payload].map((answer) =>
    JSON.stringify(groundOf(answer as Maybe<Unchecked<Answer>>)),
  );
  return before === now ? null : CHANGED;
}

const CHANGED = "Nothing was sent or changed, because something new has come in meanwhile.";
const UNREAD = "Nothing was sent or changed, because it could not be checked first.";
