import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { AccountErrorRecord } from "#contract/account/errors.ts";
import type { AccountResult } from "#contract/account/results.ts";
import type { AccountSection } from "#contract/account/section.ts";
import { NOT_STAFF_MESSAGE, staffAccountId } from "#contract/account/staff.ts";
import { type AccountApiClient, toDesktopApiError } from "#core/account/index.ts";
import type { Logger } from "#core/common/index.ts";
import { type DataCommand, developerData, outcomeUnknown } from "./developerData.ts";
import { DeveloperLiveService } from "./liveFeed.ts";

const DEVELOPER_TOOLS_UNAVAILABLE: AccountErrorRecord = {
  code: "forbidden",
  message: NOT_STAFF_MESSAGE,
  what_still_works: "Everything else in Velmora.",
  what_is_blocked: "The developer control plane.",
  local_is_safe: true,
  next_action: "No action is needed.",
};

interface SignedIn {
  section(): AccountSection;
  refresh(): Promise<unknown>;
  on(event: "change", listener: (change: { section: AccountSection }) => void): unknown;
}

export const isDeveloperCommand = (command: { type: string }): command is DeveloperCommand =>
  command.type.startsWith("developer.");

/** The core's half of the staff console. It serves staff only; the service checks again at every request. */
export class StaffConsole {
  readonly live: DeveloperLiveService;
  private watcherId: string | null = null;

  constructor(
    private readonly api: Pick<AccountApiClient, "call">,
    private readonly account: SignedIn,
    private readonly logger: Logger,
  ) {
    this.live = new DeveloperLiveService(api, logger);
    account.on("change", ({ section }) => this.stopOthersFeed(section));
  }

  /** Nothing is awaited before the feed is told, so an unsubscription cannot overtake the subscription after it. */
  readonly dispatch = async (command: DeveloperCommand): Promise<AccountResult> => {
    const section = this.account.section();
    const staffId = staffAccountId(section);
    if (staffId === null) {
      this.logger.warn("developer_command_refused", { command: command.type });
      return { type: "error", error: DEVELOPER_TOOLS_UNAVAILABLE, account: section };
    }
    switch (command.type) {
      case "developer.live.subscribe":
        this.watcherId = staffId;
        return { type: "developer-live-state", ...this.live.subscribe(command.streams) };
      case "developer.live.unsubscribe":
        this.watcherId = null;
        return { type: "developer-live-state", ...this.live.unsubscribe() };
      case "developer.accounts.action":
        this.logger.info("developer_account_action", { action: command.request.action });
        break;
      case "developer.email.send": {
        const { recipients, test_only, document } = command;
        this.logger.info("developer_broadcast_send", {
          recipients: recipients.length,
          test_only,
          essential: document.essential,
        });
      }
    }
    return this.ask(command, staffId);
  };

  /** The flag is cached. Where it may have gone the account is read again, which takes the records off the screen. */
  private async ask(command: DataCommand, staffId: string): Promise<AccountResult> {
    try {
      const payload = await developerData(this.api, command);
      if (command.type === "developer.accounts.action" && command.account_id === staffId)
        void this.account.refresh();
      return { type: "developer-data", payload };
    } catch (thrown) {
      const failure = toDesktopApiError(thrown);
      if (failure.code === "forbidden") void this.account.refresh();
      const error = outcomeUnknown(command, failure);
      if (!error) throw thrown;
      return { type: "error", error, account: this.account.section() };
    }
  }

  private stopOthersFeed(section: AccountSection): void {
    if (this.watcherId === null || this.watcherId === staffAccountId(section)) return;
    const isStillSignedIn =
      section.account.status === "active" && section.account.safe_profile?.id === this.watcherId;
    this.watcherId = null;
    this.live.unsubscribe(
      isStillSignedIn
        ? "Developer tools were turned off for this account, so the live feed stopped."
        : "You were signed out, so the live feed stopped.",
    );
  }
}
