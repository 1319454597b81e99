import { join } from "node:path";
import { isRecord } from "#model/isRecord.ts";
import {
  asBeginning,
  BUILT_IN_SINCE_SCHEMA,
  builtInLayouts,
  isStarter,
  withStarterDesign,
} from "#model/layouts/builtInLayouts.ts";
import { timeOfChange } from "#model/layouts/designAge.ts";
import { type ClipLayout, LAYOUT_ASPECTS } from "#model/layouts/layout.ts";
import { normaliseLayouts, sanitiseLayout } from "#model/layouts/sanitiseLayout.ts";
import { consoleLogger, describeError, SerialQueue } from "../../common/index.ts";
import { copyJson } from "./copyJson.ts";
import { type FailedReading, StoreFile, type StoreFileOptions } from "./storeFile.ts";

export interface LayoutStoreLoadReport {
  /** "recovered": the file could not be read; the store runs on the built-in layouts. */
  status: "empty" | "loaded" | "recovered";
  layoutCount: number;
  error?: string;
  quarantinePath?: string;
  migratedFrom?: number;
  addedBuiltInIds?: string[];
  repairedLayoutCount?: number;
  rejectedLayoutCount?: number;
  rejectedLayoutPath?: string;
}

const LAYOUT_STORE_SCHEMA_VERSION = 2;

export const defaultLayoutPath = (userDataFolder: string): string =>
  join(userDataFolder, "velmora-layouts.json");

interface Content {
  layouts: readonly ClipLayout[];
  /** The ids of layouts that were deleted here. They do not come back with the clips of other computers. */
  deletedIds: readonly string[];
  /** Whose starters are among the layouts: whoever is signed in, or was last. */
  accountId?: string | undefined;
  /** The starters of the other accounts, by account id. */
  startersOf?: Readonly<Record<string, readonly ClipLayout[]>> | undefined;
}

/** The user's layouts, in the order in which they were added. A change that could not be written has not happened. */
export class LayoutStore {
  private readonly file: StoreFile;
  private readonly lane = new SerialQueue();
  private content: Content = { layouts: builtInLayouts(), deletedIds: [] };
  /** Stored layouts that could be neither read nor preserved elsewhere; they stay in the file. */
  private unreadable: readonly unknown[] = [];

  constructor(path: string, options: StoreFileOptions = {}) {
    const logger = options.logger ?? consoleLogger("layouts");
    this.file = new StoreFile(
      path,
      { file: "layout file", content: "layouts", entry: "layout" },
      logger,
      options,
    );
  }

  async load(): Promise<LayoutStoreLoadReport> {
    const reading = await this.file.readJson();
    if (reading.type !== "read") return this.runOnBuiltIns(reading);
    // Before there were schema versions, the file was the bare list.
    const stored = Array.isArray(reading.value)
      ? { schemaVersion: LAYOUT_STORE_SCHEMA_VERSION, layouts: reading.value }
      : reading.value;
    if (!isRecord(stored)) return this.quarantine("does not contain a Velmora layout list.");
    if (!Array.isArray(stored.layouts)) return this.quarantine('has no "layouts" array.');

    const version = typeof stored.schemaVersion === "number" ? stored.schemaVersion : 1;
    const { layouts, rejected, repaired } = normaliseLayouts(stored.layouts, new Date().toISOString());
    const added = builtInLayouts().filter(
      ({ id }) => BUILT_IN_SINCE_SCHEMA[id]! > version && !layouts.some((layout) => layout.id === id),
    );
    const deletedIds = Array.isArray(stored.deletedIds) ? stored.deletedIds.map(String) : [];
    const startersOf = Object.entries(isRecord(stored.startersOf) ? stored.startersOf : {}).map(
      ([account, starters]) => [
        account,
        [...normaliseLayouts(starters, new Date().toISOString()).layouts, ...added],
      ],
    );
    this.content = {
      layouts: [...layouts.map(withStarterDesign), ...added],
      deletedIds,
      accountId: typeof stored.accountId === "string" ? stored.accountId : undefined,
      startersOf: Object.fromEntries(startersOf),
    };

    const report: LayoutStoreLoadReport = { status: "loaded", layoutCount: this.content.layouts.length };
    if (version !== LAYOUT_STORE_SCHEMA_VERSION) report.migratedFrom = version;
    if (repaired > 0) report.repairedLayoutCount = repaired;
    // Rejected layouts must be copied elsewhere before the write below replaces the file that holds them.
    if (rejected.length > 0) Object.assign(report, await this.keepRejected(rejected));
    if (added.length > 0) report.addedBuiltInIds = added.map(({ id }) => id);
    if (added.length > 0 || report.rejectedLayoutPath) await this.flush().catch(() => {});
    return report;
  }

  getLayouts(): ClipLayout[] {
    return copyJson(this.content.layouts as ClipLayout[]);
  }

  getLayout(id: string): ClipLayout | undefined {
    return copyJson(this.content.layouts.find((layout) => layout.id === id));
  }

  wasDeleted(id: string): boolean {
    const { layouts, deletedIds } = this.content;
    return !layouts.some((layout) => layout.id === id) && (isStarter({ id }) || deletedIds.includes(id));
  }

  /** Stores one layout and answers all. A design that was saved on another computer keeps its time. */
  async saveLayout(layout: unknown, changedAt?: string): Promise<ClipLayout[]> {
    const now = Date.now();
    const read = sanitiseLayout(layout, new Date(now).toISOString());
    if (!read)
      throw new TypeError(
        "That layout could not be saved: it needs an id, a name and one of these aspects: " +
          `${LAYOUT_ASPECTS.join(", ")}.`,
      );
    return this.change("save", ({ layouts, deletedIds, ...others }) => {
      const index = layouts.findIndex(({ id }) => id === read.layout.id);
      const before = layouts[index];
      const { createdAt } = before ?? read.layout;
      const updatedAt = changedAt ?? timeOfChange(read.layout, before, now);
      const saved = withStarterDesign({ ...read.layout, createdAt, updatedAt });
      return {
        ...others,
        layouts: index < 0 ? [...layouts, saved] : layouts.with(index, saved),
        deletedIds: deletedIds.filter((id) => id !== saved.id),
      };
    });
  }

  /** Removes one layout and answers the others; a deleted built-in stays deleted. */
  deleteLayout(id: string): Promise<ClipLayout[]> {
    return this.change("delete", ({ layouts, deletedIds, ...others }) =>
      layouts.some((layout) => layout.id === id)
        ? {
            ...others,
            layouts: layouts.filter((layout) => layout.id !== id),
            deletedIds: [...deletedIds, id],
          }
        : undefined,
    );
  }

  /**
   * Puts the account's own starters, without those that it has deleted, in place of the last account's, as their ids are the
   * same in all accounts. An account that is new here begins with the designs that are here, which give way to any that it
   * has in the cloud. Answers all layouts; nothing if the account was here last.
   */
  async belongTo(accountId: string): Promise<ClipLayout[] | undefined> {
    const known = this.content.layouts;
    const layouts = await this.change("exchange", ({ layouts, startersOf, accountId: before, ...others }) => {
      if (accountId === before) return undefined;
      if (before === undefined) return { ...others, layouts, startersOf, accountId };
      const starters = layouts.filter(isStarter);
      const own = startersOf?.[accountId] ?? starters.map(asBeginning);
      return {
        ...others,
        accountId,
        layouts: [...own, ...layouts.filter((layout) => !isStarter(layout))],
        startersOf: { ...startersOf, [before]: starters },
      };
    });
    return this.content.layouts === known ? undefined : layouts;
  }

  /** Writes the layouts as they are. */
  flush(): Promise<void> {
    return this.lane.run(() => this.write(this.content));
  }

  /** Answers all layouts as they are then. */
  private change(
    verb: "save" | "delete" | "exchange",
    change: (content: Content) => Content | undefined,
  ): Promise<ClipLayout[]> {
    return this.lane.run(async () => {
      const changed = change(this.content);
      if (!changed) return this.getLayouts();
      await this.write(changed).catch((error) => {
        throw new Error(`Velmora could not ${verb} that layout: ${describeError(error)}`, { cause: error });
      });
      this.content = changed;
      return this.getLayouts();
    });
  }

  private write(content: Content): Promise<void> {
    const stored = {
      schemaVersion: LAYOUT_STORE_SCHEMA_VERSION,
      ...content,
      layouts: [...content.layouts, ...this.unreadable],
    };
    return this.file.write(() => `${JSON.stringify(stored, null, 2)}\n`);
  }

  private async quarantine(fault: string): Promise<LayoutStoreLoadReport> {
    return this.runOnBuiltIns(await this.file.quarantine(`${this.file.path} ${fault}`));
  }

  private runOnBuiltIns(reading: { type: "missing" } | FailedReading): LayoutStoreLoadReport {
    const layoutCount = this.content.layouts.length;
    if (reading.type === "missing") return { status: "empty", layoutCount };
    const { error, quarantinePath } = reading;
    return { status: "recovered", layoutCount, error, quarantinePath };
  }

  private async keepRejected(entries: readonly unknown[]): Promise<Partial<LayoutStoreLoadReport>> {
    const { error, path } = await this.file.preserveRejected(entries);
    if (!path) this.unreadable = entries;
    return { rejectedLayoutCount: entries.length, rejectedLayoutPath: path, error };
  }
}
