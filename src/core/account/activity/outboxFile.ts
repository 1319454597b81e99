import { join } from "node:path";
import { z } from "zod";
import { activityEventSchema } from "#contract/service/account.ts";
import {
  type Logger,
  parseJson,
  quarantineFile,
  readFileOrNull,
  SerialQueue,
  systemClock,
  writeFileAtomic,
} from "#core/common/index.ts";

const outboxSchema = z.object({
  /** Oldest first. What the service has refused stays, and is never sent again. */
  entries: z.array(z.object({ event: activityEventSchema, rejected: z.boolean().optional() })),
  /** By clip id, who was signed in when a trade that is still open began. */
  tradeOwners: z.record(z.string(), z.string().nullable()),
});
type Outbox = z.infer<typeof outboxSchema>;
export type OutboxEntry = Outbox["entries"][number];

/** The events that wait for delivery, in memory and on disk. */
export class OutboxFile {
  private readonly path: string;
  private readonly lane = new SerialQueue();
  private outbox?: Outbox;

  constructor(
    directory: string,
    private readonly logger: Logger,
  ) {
    this.path = join(directory, "activity-outbox.json");
  }

  /** None until the file has been read. */
  get entries(): readonly OutboxEntry[] {
    return this.outbox?.entries ?? [];
  }

  /** Reads the file unless that has been done; also waits for the changes asked for so far. */
  async load(): Promise<void> {
    await this.lane.run(() => this.loaded());
  }

  /** A change whose write fails still holds in memory. */
  change(edit: (outbox: Outbox) => void): Promise<void> {
    return this.lane.run(async () => {
      const outbox = await this.loaded();
      edit(outbox);
      await writeFileAtomic(this.path, JSON.stringify(outbox));
    });
  }

  private async loaded(): Promise<Outbox> {
    this.outbox ??= (await this.read()) ?? { entries: [], tradeOwners: {} };
    return this.outbox;
  }

  private async read(): Promise<Outbox | undefined> {
    const bytes = await readFileOrNull(this.path);
    if (!bytes) return undefined;
    const stored = parseJson(bytes);
    // Not the parsed copy, whose fields may stand in another order: an event that is sent again must be the
    // same text.
    if (outboxSchema.safeParse(stored).success) return stored as Outbox;
    if (!(await quarantineFile(this.path, systemClock)))
      throw new Error("The unreadable activity outbox could not be preserved.");
    this.logger.warn("activity_outbox_quarantined");
    return undefined;
  }
}
