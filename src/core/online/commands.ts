import type { AccountCommand } from "#contract/account/commands.ts";
import type { AccountResult } from "#contract/account/results.ts";
import type { Logger } from "#core/common/index.ts";
import type { AccountGraph } from "./accountGraph.ts";

export interface CommandContext {
  graph: AccountGraph;
  logger: Logger;
  /** The clips that were recorded on this computer. */
  existingClips: () => { id: string }[];
}

/** One function per command; it receives the checked command, and what it throws becomes an error record. */
export type Commands<T extends AccountCommand["type"] = AccountCommand["type"]> = {
  [Type in T]: (command: Extract<AccountCommand, { type: Type }>) => Promise<AccountResult>;
};
