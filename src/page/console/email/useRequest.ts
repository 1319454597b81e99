import { useState } from "react";
import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { Unchecked } from "#contract/account/staffAnswers.ts";
import { sendStaffCommand } from "../staffCommands.ts";

interface RequestState<Answer> {
  busy: boolean;
  error: string | null;
  /** The last good answer; a failure leaves it standing. */
  answer?: Unchecked<Answer>;
  answeredAt: number | null;
  /** What the answer is about, to tell when that has changed since. */
  about?: unknown;
}

/** One of the composer's questions, asked only at the press of a button. */
export function useRequest<Answer>() {
  const [state, setState] = useState<RequestState<Answer>>({ busy: false, error: null, answeredAt: null });
  const change = (patch: Partial<RequestState<Answer>>) => setState((before) => ({ ...before, ...patch }));
  return {
    ...state,
    async send(command: DeveloperCommand, about: unknown): Promise<void> {
      change({ busy: true, error: null });
      const reply = await sendStaffCommand<Answer>(command);
      change(
        reply.ok
          ? { busy: false, answer: reply.payload, answeredAt: Date.now(), about }
          : { busy: false, error: reply.message },
      );
    },
  };
}
