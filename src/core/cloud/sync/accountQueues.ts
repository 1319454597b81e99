import { EventEmitter } from "node:events";
import type { CloudSyncSummary } from "#contract/account/section.ts";
import { DesktopApiError } from "#core/account/index.ts";
import type { SecretBox } from "../storage/secretBox.ts";
import { CloudClipSync, type QueueEvents, type QueueOptions } from "./cloudClipSync.ts";
import { CloudSyncJournal } from "./journal.ts";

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
 * The upload queue of whoever is signed in, or was last. The next account to sign in has one of its own: nothing that
 * was asked for by one person is ever done for another.
 */
export class AccountQueues extends EventEmitter<QueueEvents> {
  private queue: CloudClipSync;

  constructor(
    private readonly options: Options,
    /** Who was signed in last. */
    private owner: string | null,
  ) {
    super();
    this.queue = this.open({ accountId: owner, closed: Promise.resolve() });
  }

  get current(): CloudClipSync {
    const accountId = this.options.accountId();
    if (accountId === null || accountId === this.owner) return this.queue;
    const before = { accountId: this.owner, closed: this.queue.dispose() };
    this.owner = accountId;
    this.queue = this.open(before);
    return this.queue;
  }

  summary(): CloudSyncSummary {
    const { clips } = this.options;
    return this.current.journal.summary((id) => clips.getListedClip(id) !== undefined);
  }

  async refreshGate(): Promise<void> {
    await this.current.refreshGate();
  }

  async withdraw(): Promise<void> {
    await this.current.withdraw();
  }

  async tryAgain(): Promise<void> {
    await this.current.tryAgain();
  }

  async dispose(): Promise<void> {
    await this.queue.dispose();
  }

  private open(before: { accountId: string | null; closed: Promise<unknown> }): CloudClipSync {
    const { secretBox, accountId, api, gate, ...shared } = this.options;
    const { owner } = this;
    const isSignedIn = () => owner !== null && accountId() === owner;
    const queue = new CloudClipSync({
      ...shared,
      accountId: owner,
      journal: new CloudSyncJournal({ ...shared, secretBox, accountId: owner, before }),
      gate: {
        blockedReason: () => (isSignedIn() ? gate.blockedReason() : "not_signed_in"),
        mediaTracksConsented: () => isSignedIn() && gate.mediaTracksConsented(),
        autoUploadEnabled: () => isSignedIn() && gate.autoUploadEnabled(),
        isNewClip: (clip) => isSignedIn() && gate.isNewClip(clip),
      },
      api: {
        async call(operation) {
          if (!isSignedIn()) throw new DesktopApiError({ code: "not_signed_in" });
          return api.call(operation).catch((error) => {
            // The account may have been locked, or its sync switched off on another computer. Nobody waits for the
            // answer.
            if (error.code === "forbidden") void gate.refresh();
            throw error;
          });
        },
        get lastRequestId() {
          return api.lastRequestId;
        },
        get serviceTime() {
          return api.serviceTime;
        },
      },
    });
    queue.on("clip", (view) => this.emit("clip", view));
    queue.on("project-saved", (clipId) => this.emit("project-saved", clipId));
    queue.on("posted", (clipId) => this.emit("posted", clipId));
    return queue;
  }
}
