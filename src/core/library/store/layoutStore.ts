import { join } from "node:path";
import { isRecord } from "#model/isRecord.ts";
import { BUILT_IN_SINCE_SCHEMA, builtInLayouts, withStarterDesign } from "#model/layouts/builtInLayouts.ts";
import { timeOfChange } from "#model/layouts/designAge.ts";
import { type ClipLayout, LAYOUT_ASPECTS } from "#model/layouts/layout.ts";
import { normaliseLayouts, sanitiseLayout } from "#model/layouts/sanitiseLayout.ts";
import { consoleLogger, describeError } from "../../common/index.ts";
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

/** The user's layouts, in the order in which they were added. */
export class LayoutStore {
  private readonly file: StoreFile;
  private layouts: readonly ClipLayout[] = builtInLayouts();
  /** The ids of layouts that were deleted here. They do not come back with the clips of other computers. */
  private deletedIds: readonly string[] = [];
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
    // The first builds stored the bare list.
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
    this.layouts = [...layouts.map(withStarterDesign), ...added];
    if (Array.isArray(stored.deletedIds)) this.deletedIds = stored.deletedIds.map(String);

    const report: LayoutStoreLoadReport = { status: "loaded", layoutCount: this.layouts.length };
    if (version !== LAYOUT_STORE_SCHEMA_VERSION) report.migratedFrom = version;
    if (repaired > 0) report.repairedLayoutCount = repaired;
    // Rejected layouts must be copied elsewhere before the write below replaces the file that holds them.
    if (rejected.length > 0) Object.assign(report, await this.keepRejected(rejected));
    if (added.length > 0) report.addedBuiltInIds = added.map(({ id }) => id);
    if (added.length > 0 || report.rejectedLayoutPath) await this.flush().catch(() => {});
    return report;
  }

  getLayouts(): ClipLayout[] {
    return copyJson(this.layouts as ClipLayout[]);
  }

  getLayout(id: string): ClipLayout | undefined {
    return copyJson(this.layouts.find((layout) => layout.id === id));
  }

  wasDeleted(id: string): boolean {
    return this.deletedIds.includes(id);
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
    const index = this.layouts.findIndex(({ id }) => id === read.layout.id);
    const before = this.layouts[index];
    const { createdAt } = before ?? read.layout;
    const updatedAt = changedAt ?? timeOfChange(read.layout, before, now);
    const saved = withStarterDesign({ ...read.layout, createdAt, updatedAt });
    this.deletedIds = this.deletedIds.filter((id) => id !== saved.id);
    this.layouts = index < 0 ? [...this.layouts, saved] : this.layouts.with(index, saved);
    await this.commit("save");
    return this.getLayouts();
  }

  /** Removes one layout and answers the others; a deleted built-in stays deleted. */
  async deleteLayout(id: string): Promise<ClipLayout[]> {
    if (this.layouts.some((layout) => layout.id === id)) {
      this.layouts = this.layouts.filter((layout) => layout.id !== id);
      this.deletedIds = [...this.deletedIds, id];
      await this.commit("delete");
    }
    return this.getLayouts();
  }

  /** Queues one write of the layouts as they are when its turn comes. */
  flush(): Promise<void> {
    return this.file.write(() => {
      const layouts = [...this.layouts, ...this.unreadable];
      const { deletedIds } = this;
      return `${JSON.stringify({ schemaVersion: LAYOUT_STORE_SCHEMA_VERSION, layouts, deletedIds }, null, 2)}\n`;
    });
  }

  private async commit(verb: "save" | "delete"): Promise<void> {
    try {
      await this.flush();
    } catch (error) {
      throw new Error(`Velmora could not ${verb} that layout: ${describeError(error)}`, { cause: error });
    }
  }

  private async quarantine(fault: string): Promise<LayoutStoreLoadReport> {
    return this.runOnBuiltIns(await this.file.quarantine(`${this.file.path} ${fault}`));
  }

  private runOnBuiltIns(reading: { type: "missing" } | FailedReading): LayoutStoreLoadReport {
    this.layouts = builtInLayouts();
    const layoutCount = this.layouts.length;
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
