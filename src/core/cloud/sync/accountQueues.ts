import { EventEmitter } from "node:events";
import { mkdir, rename } from "node:fs/promises";
import { dirname, join } from "node:path";
import type { CloudSyncSummary } from "#contract/account/section.ts";
import { DesktopApiError, toDesktopApiError } from "#core/account/index.ts";
import { exists, sha256Of } from "#core/common/index.ts";
import type { SecretBox } from "../storage/secretBox.ts";
import { CloudClipSync, type QueueEvents, type QueueOptions } from "./cloudClipSync.ts";
import { CLOUD_SYNC_JOURNAL_FILE, CloudSyncJournal } from "./journal.ts";
import { isOfAccount } from "./queueRules.ts";

interface Options extends Omit<QueueOptions, "accountId" | "journal" | "gate"> {
  gate: QueueOptions["gate"] & {
    /** Asks the service anew what the account may do. */
    refresh(): unknown;
  };
  directory: string;
  secretBox: SecretBox;
  /** Who is signed in. */
  accountId(): string | null;
}

/**
 * An upload queue and a journal for each account that uses this computer. Only the signed-in account's is heard, and
 * only it reaches the service; the others wait for their owners.
 */
export class AccountQueues extends EventEmitter<QueueEvents> {
  private readonly queues = new Map<string | null, CloudClipSync>();

  constructor(private readonly options: Options) {
    super();
  }

  /** While nobody is signed in, one that never sends anything. */
  get current(): CloudClipSync {
    return this.of(this.options.accountId());
  }

  of(owner: string | null): CloudClipSync {
    const queue = this.queues.get(owner) ?? this.open(owner);
    this.queues.set(owner, queue);
    return queue;
  }

  summary(): CloudSyncSummary {
    return this.current.journal.summary();
  }

  async refreshGate(): Promise<void> {
    await Promise.all(
      [...new Set([this.current, ...this.queues.values()])].map((queue) => queue.refreshGate()),
    );
  }

  /** A clip of the library is not what it was. */
  noteChange(clipId: string): void {
    for (const queue of this.queues.values()) queue.noteChange(clipId);
  }

  /** Also after its owner's sign-in has ended. */
  async withdraw(owner: string | null): Promise<void> {
    await this.of(owner).withdraw();
  }

  async retryRefused(): Promise<void> {
    await this.current.retryRefused();
  }

  async dispose(): Promise<void> {
    await Promise.all([...this.queues.values()].map((queue) => queue.dispose()));
  }

  /** Earlier builds kept one journal for everybody. It goes to whoever used it last, before any journal is read. */
  async inheritSharedJournal(lastAccountId: () => Promise<string | null>): Promise<void> {
    const shared = join(this.options.directory, CLOUD_SYNC_JOURNAL_FILE);
    const owner = (await exists(shared)) && (await lastAccountId());
    if (!owner) return;
    const own = join(this.folderOf(owner), CLOUD_SYNC_JOURNAL_FILE);
    if (await exists(own)) return;
    await mkdir(dirname(own), { recursive: true });
    await rename(shared, own);
  }

  private folderOf(owner: string | null): string {
    return join(this.options.directory, "cloud-sync", owner ? sha256Of(owner) : "signed-out");
  }

  private open(owner: string | null): CloudClipSync {
    const { secretBox, accountId, api, gate, ...shared } = this.options;
    const isCurrent = () => accountId() === owner;
    const isSignedIn = () => owner !== null && isCurrent();
    const queue = new CloudClipSync({
      ...shared,
      accountId: owner,
      journal: new CloudSyncJournal({ ...shared, secretBox, directory: this.folderOf(owner) }),
      gate: {
        blockedReason: () => (isSignedIn() ? gate.blockedReason() : "not_signed_in"),
        mediaTracksConsented: () => isSignedIn() && gate.mediaTracksConsented(),
        isRestricted: () => gate.isRestricted(),
      },
      api: {
        async call(operation) {
          if (!isSignedIn()) throw new DesktopApiError({ code: "not_signed_in" });
          return api.call(operation).catch((thrown) => {
            // Nobody waits for what the service says of the account: it may stop the very run that was refused.
            if (isOfAccount(toDesktopApiError(thrown)) && !gate.isRestricted()) void gate.refresh();
            throw thrown;
          });
        },
        get lastRequestId() {
          return api.lastRequestId;
        },
      },
    });
    queue.on("clip", (view) => isCurrent() && this.emit("clip", view));
    queue.on("not-posted", (...refused) => isCurrent() && this.emit("not-posted", ...refused));
    queue.on("project-saved", (clipId) => isCurrent() && this.emit("project-saved", clipId));
    return queue;
  }
}
