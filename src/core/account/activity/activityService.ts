import { randomUUID } from "node:crypto";
import type { ActivityEvent } from "#contract/service/account.ts";
import { type Logger, sha256Of } from "#core/common/index.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { LevelChange, TradeSession } from "#model/trade.ts";
import type { AccountApiClient } from "../api/accountApi.ts";
import { toDesktopApiError } from "../errors/desktopApiError.ts";
import { type ExportTrigger, exportFacts, isoTime, levelChangeFacts, tradeFacts } from "./activityFacts.ts";
import { type OutboxEntry, OutboxFile } from "./outboxFile.ts";

const RETRY_MS = 30_000;
/** Sending the same event again would be refused again. */
const FINAL_STATUSES = [400, 409, 413, 422];

type Happening = Pick<ActivityEvent, "event_id" | "type" | "clip_id" | "trade"> & Record<string, unknown>;

interface Collaborators {
  directory: string;
  api: AccountApiClient;
  accountId: () => string | null;
  installationId: string;
  appVersion: string;
  platform: string;
  logger: Logger;
}

/**
 * Tells the service what the trader did. Recording writes to a file and never waits for the network; an event belongs
 * to one account, and is sent, in order, only while that account is signed in.
 */
export class ActivityService {
  private readonly file: OutboxFile;
  private timer?: NodeJS.Timeout;
  private delivery?: Promise<void>;
  private disposed = false;

  constructor(private readonly parts: Collaborators) {
    this.file = new OutboxFile(parts.directory, parts.logger);
  }

  /** Should this fail, the timer tries again. */
  async load(): Promise<void> {
    if (this.disposed) return;
    this.timer ??= setInterval(() => this.load().catch(() => this.defer()), RETRY_MS).unref();
    await this.file.load();
    void this.flush();
  }

  /** A trade belongs to whoever was signed in when it started, even to nobody. */
  async recordTrade(
    type: "trade_started" | "trade_exited",
    session: TradeSession,
    clip: ClipRecord,
  ): Promise<void> {
    if (this.disposed) return;
    const signedIn = this.parts.accountId();
    const started = type === "trade_started";
    const happening = {
      event_id: sha256Of(`${this.parts.installationId}:${type}:${clip.id}`),
      type,
      clip_id: clip.id,
      occurred_at: isoTime(started ? session.openedAt : (session.closedAt ?? session.openedAt)),
      trade: tradeFacts(clip, started ? "open" : "closed", session),
    };
    await this.file.change(({ entries, tradeOwners }) => {
      const { [clip.id]: owner = signedIn } = tradeOwners;
      if (started) tradeOwners[clip.id] = owner;
      else delete tradeOwners[clip.id];
      if (owner) this.append(entries, happening, owner);
    });
    void this.flush();
  }

  recordLevelChange(session: TradeSession, clip: ClipRecord, change: LevelChange): Promise<void> {
    return this.record(this.parts.accountId(), {
      event_id: randomUUID(),
      type: "level_changed",
      clip_id: clip.id,
      occurred_at: isoTime(change.atMs),
      trade: tradeFacts(clip, "open", session),
      change: levelChangeFacts(clip, change),
    });
  }

  /** `owner` was signed in when the export started. */
  async recordExport(clip: ClipRecord, trigger: ExportTrigger, owner: string | null): Promise<void> {
    if (!clip.lastExport) return;
    await this.record(owner, {
      event_id: randomUUID(),
      type: "exported_clip",
      clip_id: clip.id,
      occurred_at: clip.lastExport.completedAt,
      trade: tradeFacts(clip, "closed"),
      export: exportFacts(clip, clip.lastExport, trigger),
    });
  }

  /** Delivers what waits, or joins the delivery that runs. Never fails. */
  async flush(): Promise<void> {
    const first = this.next();
    if (first) this.delivery ??= this.deliverFrom(first);
    await this.delivery;
  }

  /** Resolves once what has been recorded is on disk. */
  async dispose(): Promise<void> {
    this.disposed = true;
    clearInterval(this.timer);
    await this.file.load().catch(() => {});
  }

  private async record(owner: string | null, happening: Happening): Promise<void> {
    if (!owner || this.disposed) return;
    await this.file.change(({ entries }) => this.append(entries, happening, owner));
    void this.flush();
  }

  private append(entries: OutboxEntry[], happening: Happening, owner: string): void {
    if (entries.some(({ event }) => event.event_id === happening.event_id)) return;
    const { appVersion, platform } = this.parts;
    entries.push({ event: { ...happening, expected_account_id: owner, app_version: appVersion, platform } });
  }

  private next(): OutboxEntry | undefined {
    const owner = this.disposed ? null : this.parts.accountId();
    return this.file.entries.find(({ event, rejected }) => !rejected && event.expected_account_id === owner);
  }

  private async deliverFrom(first: OutboxEntry): Promise<void> {
    try {
      let entry: OutboxEntry | undefined = first;
      while (entry && (await this.deliver(entry))) entry = this.next();
    } catch {
      this.defer();
    } finally {
      this.delivery = undefined;
    }
  }

  /** False when the delivery has to wait. */
  private async deliver(entry: OutboxEntry): Promise<boolean> {
    const { event } = entry;
    const { api, accountId, logger } = this.parts;
    try {
      await api.call((client) => client.recordActivity(event, { idempotencyKey: event.event_id }));
    } catch (error) {
      const { status, fields } = toDesktopApiError(error);
      if (accountId() !== event.expected_account_id) return false;
      const wrongAccount = status === 409 && fields.some(({ field }) => field === "expected_account_id");
      if (wrongAccount || !FINAL_STATUSES.includes(status)) return false;
      await this.file.change(() => Object.assign(entry, { rejected: true }));
      logger.warn("activity_event_rejected", { type: event.type, status });
      return true;
    }
    await this.file.change(({ entries }) => entries.splice(entries.indexOf(entry), 1));
    return true;
  }

  private defer(): void {
    this.parts.logger.warn("activity_delivery_deferred");
  }
}
