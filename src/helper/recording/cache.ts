import { mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { type CaptureManifest, UNFINISHED_MANIFEST } from "#contract/helperProtocol.ts";
import { flushSoon, workSoon } from "./flushSoon.ts";

const PREFIX = "capture-";
const MAX_KEPT_BYTES = 4 * 1024 ** 3;
const MAX_KEPT_TRADES = 200;
/** A trade stays for this long even where there is no room for it: the core may still be copying its footage. */
const COPY_GRACE_MS = 30 * 60_000;
const RENAME_TRIES = 5;
const RENAME_PAUSE_MS = 10;

/**
 * The folder of footage, and of the manifests that tell which files belong to which trade, as one recorder uses it. A
 * finished trade's footage stays for as long as there is room, in case it never reached the library; the oldest goes
 * first.
 */
export class Cache {
  private readonly manifests: string;
  private readonly stamp = Date.now();
  private takes = 0;
  private turn = 0;

  constructor(private readonly folder: string) {
    this.manifests = join(folder, "manifests");
    this.makeFolders();
  }

  /** The user, or a program that clears the disk, may delete them at any time. */
  makeFolders(): void {
    mkdirSync(this.manifests, { recursive: true });
  }

  /** What the paths of a new take's files begin with. */
  newStem(): string {
    return join(this.folder, `${PREFIX}${this.stamp}-${++this.takes}`);
  }

  manifestPath(sessionId: string): string {
    return join(this.manifests, `${manifestPrefix(sessionId)}${this.stamp}.json`);
  }

  write(manifest: CaptureManifest): void {
    this.makeFolders();
    writeWhole(this.manifestPath(manifest.sessionId), manifest);
  }

  /**
   * Has the disk hold a second copy of the manifest. In a power failure it may lose a manifest that was just replaced,
   * and nothing else tells which trade the footage belongs to.
   */
  secure(manifest: CaptureManifest): void {
    const path = this.unfinishedPath(manifest.sessionId, "secure");
    workSoon(path, async () => {
      await writeFile(`${path}.new`, JSON.stringify(manifest), { flush: true });
      renameSync(`${path}.new`, path);
    });
  }

  /**
   * Writes a manifest of the segment that is being written, in case this process ends before it is full. A manifest
   * counts only when its files have the sizes that it states, so there are two, written in turn: one states the file's
   * present size, the other the size that it is about to have.
   */
  writeUnfinished(manifests: CaptureManifest[]): void {
    this.turn = 1 - this.turn;
    try {
      for (const manifest of manifests)
        writeWhole(this.unfinishedPath(manifest.sessionId, this.turn), manifest);
    } catch {
      // Writing the trade's own manifest fails as well, and reports it.
    }
  }

  dropUnfinished(sessionId: string): void {
    for (const which of [0, 1, "secure"] as const)
      rmSync(this.unfinishedPath(sessionId, which), { force: true });
    // The second copy may just be being written: once it is, it is deleted, too.
    const secured = this.unfinishedPath(sessionId, "secure");
    workSoon(secured, async () => rmSync(secured, { force: true }));
    flushSoon(this.manifestPath(sessionId));
  }

  /** Deletes this trade and no other. Every recorder that has kept a part of it has left manifests of its own. */
  forget(sessionId: string, isInUse: (path: string) => boolean): void {
    for (const name of readdirSync(this.manifests))
      if (name.startsWith(manifestPrefix(sessionId))) rmSync(join(this.manifests, name), { force: true });
    this.deleteUnnamed(isInUse);
  }

  /** Deletes the trades that there is no room for, the oldest first; `missingBytes` more than usual. */
  tidy(isInUse: (path: string) => boolean, missingBytes = 0): void {
    const trades = this.newestFirst().map((trade) => ({ ...trade, bytes: sizeOf(trade.segments) }));
    const room = Math.min(MAX_KEPT_BYTES, trades.reduce((sum, { bytes }) => sum + bytes, 0) - missingBytes);
    let kept = 0;
    for (const [index, { path, writtenAt, bytes }] of trades.entries()) {
      kept += bytes;
      const hasRoom = kept <= room && index < MAX_KEPT_TRADES;
      if (!hasRoom && Date.now() - writtenAt > COPY_GRACE_MS) rmSync(path, { force: true });
    }
    this.deleteUnnamed(isInUse);
  }

  /** Deletes all footage that no manifest names and nobody uses. */
  private deleteUnnamed(isInUse: (path: string) => boolean): void {
    const segments = this.newestFirst().flatMap((manifest) => manifest.segments);
    const named = new Set(
      segments.flatMap(({ path, initializationPath }) => [basename(path), basename(initializationPath)]),
    );
    for (const name of readdirSync(this.folder)) {
      const path = join(this.folder, name);
      if (name.startsWith(PREFIX) && !named.has(name) && !isInUse(path)) rmSync(path, { force: true });
    }
  }

  private unfinishedPath(sessionId: string, turn: number | "secure"): string {
    return this.manifestPath(`${sessionId}${UNFINISHED_MANIFEST}${turn}`);
  }

  private newestFirst() {
    return readdirSync(this.manifests)
      .filter((name) => name.endsWith(".json"))
      .map((name) => join(this.manifests, name))
      .map((path) => ({
        path,
        writtenAt: statSync(path).mtimeMs,
        segments: segmentsOf(readFileSync(path, "utf8")),
      }))
      .sort((a, b) => b.writtenAt - a.writtenAt);
  }
}

const manifestPrefix = (sessionId: string): string => `${sessionId.replace(/[^\w.-]/g, "_")}-`;

function writeWhole(path: string, manifest: CaptureManifest): void {
  writeFileSync(`${path}.new`, JSON.stringify(manifest));
  for (let tries = 1; ; tries += 1)
    try {
      renameSync(`${path}.new`, path);
      return;
    } catch (error) {
      if (tries === RENAME_TRIES) throw error;
      // Windows cannot replace a file while a virus scanner reads it.
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, RENAME_PAUSE_MS);
    }
}

const sizeOf = (segments: CaptureManifest["segments"]): number =>
  segments.reduce((sum, { byteCount = 0 }) => sum + byteCount, 0);

function segmentsOf(manifest: string): CaptureManifest["segments"] {
  try {
    return (JSON.parse(manifest) as CaptureManifest).segments.filter(
      ({ path, initializationPath }) => typeof path === "string" && typeof initializationPath === "string",
    );
  } catch {
    return [];
  }
}
