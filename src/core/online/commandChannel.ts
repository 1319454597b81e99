import { type AccountCommand, accountCommandSchema } from "#contract/account/commands.ts";
import type { AccountErrorRecord } from "#contract/account/errors.ts";
import type { AccountEvent, AccountResult } from "#contract/account/results.ts";
import { toAccountError } from "#core/account/index.ts";
import { JournalWriteError } from "#core/cloud/index.ts";
import { consoleLogger, type Logger } from "#core/common/index.ts";
import { isDeveloperCommand } from "#core/console/index.ts";
import type { AccountGraph } from "./accountGraph.ts";
import { cloudCommands } from "./cloudCommands.ts";
import type { CommandContext, Commands } from "./commands.ts";
import { profileCommands } from "./profileCommands.ts";
import {
  emptySection,
  LAYER_UNAVAILABLE,
  queueNotSaved,
  UNREADABLE_COMMAND,
  UNTRUSTED_SENDER,
  withoutPromise,
} from "./refusals.ts";
import { signInCommands } from "./signInCommands.ts";

const allCommands = (context: CommandContext): Omit<Commands, `developer.${string}`> => ({
  ...signInCommands(context),
  ...profileCommands(context),
  ...cloudCommands(context),
});

/**
 * The core's end of the page's account channels. Every outcome is a record, never an exception, and no value of a
 * command is ever logged.
 */
export class AccountChannel {
  private readonly commands: Partial<Commands>;

  /** `graph` is absent when the account layer did not start. Events are sent until it is disposed. */
  constructor(
    private readonly graph: AccountGraph | undefined,
    send: (event: AccountEvent) => void,
    existingClips: CommandContext["existingClips"],
    private readonly logger: Logger = consoleLogger("account-ipc"),
  ) {
    this.commands = graph ? allCommands({ graph, logger, existingClips }) : {};
    graph?.state.on("change", ({ section }) => send({ type: "account-state", payload: section }));
    graph?.cloudQueues.on("clip", (payload) => {
      if (graph.session.currentStatus === "active") send({ type: "cloud-clip", payload });
    });
    graph?.staff.live.on("event", (payload) => send({ type: "developer-live", payload }));
    graph?.staff.live.on("state", (payload) => send({ type: "developer-live-state", payload }));
  }

  refuseSender(sender: string): Promise<AccountResult> {
    this.logger.warn("account_ipc_rejected_sender", { sender });
    return this.refuse(UNTRUSTED_SENDER);
  }

  async answer(asked: unknown): Promise<AccountResult> {
    const { data: command, error: faults } = accountCommandSchema.safeParse(asked);
    if (!command) {
      this.logger.warn("account_ipc_invalid_command", { issues: faults.issues.length });
      return this.refuse(UNREADABLE_COMMAND);
    }
    const run = (isDeveloperCommand(command) ? this.graph?.staff.dispatch : this.commands[command.type]) as
      | ((command: AccountCommand, logger: Logger) => Promise<AccountResult>)
      | undefined;
    if (!run) return this.refuse(LAYER_UNAVAILABLE);
    try {
      // Loaded later, the saved sign-in would replace what this command did.
      await this.graph?.state.hydrate();
      return await run(command, this.logger);
    } catch (thrown) {
      const error =
        thrown instanceof JournalWriteError
          ? queueNotSaved(thrown.reason)
          : withoutPromise(toAccountError(thrown), command);
      this.logger.warn("account_command_failed", { command: command.type, code: error.code });
      return this.refuse(error);
    }
  }

  private async refuse(error: AccountErrorRecord): Promise<AccountResult> {
    const account = await this.graph?.state.hydrate().catch(() => undefined);
    return { type: "error", error, account: account ?? emptySection() };
  }
}
