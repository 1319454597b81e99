import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { AccountErrorRecord } from "#contract/account/errors.ts";
import type { AccountResult } from "#contract/account/results.ts";
import { isStaff, NOT_STAFF_MESSAGE } from "#contract/account/staff.ts";
import {
  type AccountApiClient,
  type AccountState,
  type SessionManager,
  toDesktopApiError,
} from "#core/account/index.ts";
import type { Logger } from "#core/common/index.ts";
import { developerData, outcomeUnknown } from "./developerData.ts";
import { DeveloperLiveService } from "./liveFeed.ts";

const DEVELOPER_TOOLS_UNAVAILABLE: AccountErrorRecord = {
  code: "forbidden",
  message: NOT_STAFF_MESSAGE,
  what_still_works: "Everything else in Velmora.",
  what_is_blocked: "The developer control plane.",
  local_is_safe: true,
  next_action: "No action is needed.",
};

export const isDeveloperCommand = (command: { type: string }): command is DeveloperCommand =>
  command.type.startsWith("developer.");

/** The core's half of the staff console. It serves staff only; the service checks again at every request. */
export class StaffConsole {
  readonly live: DeveloperLiveService;

  constructor(
    private readonly api: Pick<AccountApiClient, "call">,
    private readonly account: AccountState,
    session: SessionManager,
    logger: Logger,
  ) {
    this.live = new DeveloperLiveService(api, logger);
    session.on("status", ({ status }) => {
      if (status !== "active") this.live.unsubscribe("You were signed out, so the live feed stopped.");
    });
    account.on("change", ({ section }) => {
      if (this.live.state().state !== "idle" && section.account.safe_profile?.developer !== true)
        this.live.unsubscribe("Developer tools were turned off for this account, so the live feed stopped.");
    });
  }

  /** Reaches the live feed before the first `await`, so that subscribing and unsubscribing keep their order. */
  readonly dispatch = async (command: DeveloperCommand, logger: Logger): Promise<AccountResult> => {
    const section = this.account.section();
    if (!isStaff(section)) {
      logger.warn("developer_command_refused", { command: command.type });
      return { type: "error", error: DEVELOPER_TOOLS_UNAVAILABLE, account: section };
    }
    switch (command.type) {
      case "developer.live.subscribe":
        return { type: "developer-live-state", ...this.live.subscribe(command.streams) };
      case "developer.live.unsubscribe":
        return { type: "developer-live-state", ...this.live.unsubscribe() };
      case "developer.accounts.action":
        logger.info("developer_account_action", { action: command.request.action });
        break;
      case "developer.email.send": {
        const { recipients, test_only, document } = command;
        logger.info("developer_broadcast_send", {
          recipients: recipients.length,
          test_only,
          essential: document.essential,
        });
      }
    }
    try {
      return { type: "developer-data", payload: await developerData(this.api, command) };
    } catch (thrown) {
      const error = outcomeUnknown(command, toDesktopApiError(thrown));
      if (!error) throw thrown;
      logger.warn("account_command_failed", { command: command.type, code: error.code });
      return { type: "error", error, account: this.account.section() };
    }
  };
}
