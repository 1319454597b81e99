import { useState } from "react";
import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { sendStaffCommand } from "../staffCommands.ts";

interface RequestState<Answer> {
  busy: boolean;
  error: string | null;
  /** The last good answer; a failure leaves it standing. */
  answer?: Unchecked<Answer>;
  /** What the answer is about, to tell when that has changed since. */
  about?: unknown;
}

/** One of the composer's requests, sent only at the press of a button. */
export function useRequest<Answer>(error: string | null = null) {
  const [state, setState] = useState<RequestState<Answer>>({ busy: false, error });
  const change = (patch: Partial<RequestState<Answer>>) => setState((before) => ({ ...before, ...patch }));
  return {
    ...state,
    refuse: (error: string) => change({ error }),
    forget: () => change({ answer: undefined, error: null }),
    async send(command: DeveloperCommand, about?: unknown): Promise<boolean> {
      change({ busy: true, error: null });
      const reply = await sendStaffCommand<Answer>(command);
      change(
        reply.ok ? { busy: false, answer: reply.payload, about } : { busy: false, error: reply.message },
      );
      return reply.ok;
    },
  };
}
