import type { DeveloperCommand } from "#contract/account/commands.ts";
import type { AccountErrorRecord } from "#contract/account/errors.ts";
import {
  type DeveloperFilter,
  developerPayloadWithinLimit,
  unclearOutcome,
} from "#contract/account/staff.ts";
import { type AccountApiClient, type ApiClient, accountError, DesktopApiError } from "#core/account/index.ts";
import { isRecord } from "#model/isRecord.ts";

/** Each staff command is one route of the service; the page can name these and nothing else. */

export type DataCommand = Exclude<DeveloperCommand, { type: `developer.live.${string}` }>;

const FILTERED_READS = {
  "developer.accounts.list": "developerListAccounts",
  "developer.accounts.overview": "developerAccountsOverview",
  "developer.revenue.overview": "developerRevenueOverview",
  "developer.revenue.invoices": "developerListInvoices",
  "developer.revenue.ledger": "developerListLedger",
  "developer.revenue.subscriptions": "developerListSubscriptions",
  "developer.clips.overview": "developerPostedClipsOverview",
  "developer.clips.list": "developerListPostedClips",
  "developer.storage.overview": "developerStorageOverview",
  "developer.storage.accounts": "developerListStorageAccounts",
  "developer.storage.objects": "developerListStorageObjects",
  "developer.events.list": "developerListEvents",
  "developer.events.overview": "developerEventsOverview",
  "developer.errors.list": "developerListServerErrors",
  "developer.errors.overview": "developerServerErrorsOverview",
  "developer.utm.list": "developerListUtmLandings",
  "developer.utm.overview": "developerUtmOverview",
  "developer.email.list": "developerListBroadcasts",
} as const;

/** The codes of a connection that failed, or whose server could not prove who it is. Then nothing was sent. */
const NO_CONNECTION =
  /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|ENETUNREACH|EHOSTUNREACH|UND_ERR_CONNECT_TIMEOUT|UNABLE_TO_.*|.*CERT.*)$/;

/**
 * How long a refund or a mail to 2,000 people may take the service. Whoever gives up sooner finds no trace of it yet, and
 * does it a second time.
 */
const UNREPEATABLE = { timeoutMs: 60_000 };

/** What to say of a write that may have been carried out. The usual texts for its code would say that it was not. */
export function outcomeUnknown(
  command: DataCommand,
  failure: DesktopApiError,
): AccountErrorRecord | undefined {
  const message = unclearOutcome(command);
  const { code, status, requestId } = failure;
  const wasRefused = (status >= 400 && status < 500) || status === 503;
  // Aborted: another account signed in before it was sent.
  if (!message || wasRefused || code === "aborted" || isUnconnected(failure)) return undefined;
  return accountError(code, {
    message,
    what_is_blocked: "Only the confirmation is missing.",
    next_action: "Check first. Velmora does not send it a second time.",
    request_id: requestId,
  });
}

const isUnconnected = (failure: unknown): boolean =>
  // A server with several addresses fails so when none of them answers.
  failure instanceof AggregateError ||
  (failure instanceof Error &&
    (("code" in failure && NO_CONNECTION.test(String(failure.code))) || isUnconnected(failure.cause)));

/** The service's answer to a command. Only its size is checked. */
export const developerData = async (api: Pick<AccountApiClient, "call">, command: DataCommand) =>
  asPayload(await api.call((client) => ask(client, command)));

function ask(client: ApiClient, command: DataCommand): Promise<unknown> {
  switch (command.type) {
    case "developer.overview":
      return client.developerOverview();
    case "developer.accounts.get":
      return client.developerGetAccount(command.account_id);
    case "developer.accounts.action":
      return client.developerAccountAction(
        command.account_id,
        command.request,
        command.request.action === "refund_invoice" ? UNREPEATABLE : undefined,
      );
    case "developer.errors.get":
      return client.developerGetServerError(command.error_id);
    case "developer.email.resolve":
      return client.developerResolveRecipients({ entries: command.entries });
    case "developer.email.preview":
      return client.developerPreviewBroadcast(command.document);
    case "developer.email.get":
      return client.developerGetBroadcast(command.broadcast_id);
    case "developer.email.send": {
      const { type: _, ...broadcast } = command;
      return client.developerSendBroadcast(broadcast, UNREPEATABLE);
    }
    default:
      return client[FILTERED_READS[command.type]](developerFilterOf(command));
  }
}

/** A value given beside the filter replaces the one in it. */
function developerFilterOf(command: { type: string; filter?: DeveloperFilter }): DeveloperFilter {
  const { type: _, filter, ...beside } = command;
  return {
    ...filter,
    ...Object.fromEntries(Object.entries(beside).filter(([, value]) => value !== undefined)),
  };
}

function asPayload(answer: unknown): Record<string, unknown> {
  const unusable = (message: string) => new DesktopApiError({ code: "invalid_response", message });
  if (!isRecord(answer))
    throw unusable("The API answered with something this version of Velmora cannot read.");
  if (!developerPayloadWithinLimit(answer))
    throw unusable("That answer was too large to show. Narrow the filter or ask for fewer rows.");
  return answer;
}
