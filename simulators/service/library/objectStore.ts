import { createHash } from "node:crypto";
import { createReadStream, createWriteStream, existsSync, linkSync, mkdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { StoredObject } from "#contract/service/clips.ts";
import { randomId } from "../accounts.ts";
import type { ServiceClock } from "../clock.ts";

const SESSION_LIFETIME_MS = 24 * 3_600_000;
const LINK_LIFETIME_MS = 15 * 60_000;

/** A complete object. */
export interface StoredFile extends StoredObject {
  path: string;
}

export interface StorageSession {
  /** The secret part of the session's address. */
  token: string;
  size: number;
  content_type: string;
  expiresAt: number;
  /** How many bytes from the start are held. A test lowers it to make storage lose bytes. */
  held: number;
  path: string;
}

/** The cloud's object store: resumable upload sessions, files on disk, and addresses to read them at. */
export class ObjectStore {
  /** A test deletes one to make storage forget it. */
  readonly sessions = new Map<string, StorageSession>();
  /** The chunk size that new sessions suggest. Without one the sender chooses. */
  chunkSizeHint: number | undefined;
  /** All bytes that have arrived, also those that were refused or lost. */
  bytesReceived = 0;
  private readonly links = new Map<string, { file: StoredFile; expiresAt: number }>();
  private readonly folder = join(tmpdir(), randomId("velmora-storage"));

  constructor(
    private readonly clock: ServiceClock,
    private readonly origins: { api: string },
  ) {}

  open(size: number, content_type: string): StorageSession {
    const expiresAt = this.clock.now() + SESSION_LIFETIME_MS;
    const session = { token: randomId("ses"), size, content_type, expiresAt, held: 0, path: this.newPath() };
    this.sessions.set(session.token, session);
    return session;
  }

  addressOf({ token }: StorageSession): string {
    return `${this.origins.api}/storage/uploads/${token}`;
  }

  /** The session with this token; nothing once it has expired or is forgotten. */
  session(token: string): StorageSession | undefined {
    const session = this.sessions.get(token);
    return session && session.expiresAt > this.clock.now() ? session : undefined;
  }

  /** Keeps a chunk that arrives whole and leaves no gap; it may overlap what is held. */
  async receive(session: StorageSession, start: number, chunk: Readable): Promise<void> {
    if (start > session.held) return;
    const file = createWriteStream(session.path, { flags: existsSync(session.path) ? "r+" : "w", start });
    chunk.on("data", ({ length }: Buffer) => {
      this.bytesReceived += length;
    });
    await pipeline(chunk, file);
    if (start <= session.held) session.held = Math.max(session.held, start + file.bytesWritten);
  }

  /** What a session holds, as an object of its own; nothing while it is incomplete. */
  async seal({ size, held, content_type, path }: StorageSession): Promise<StoredFile | undefined> {
    if (held !== size) return undefined;
    const hash = createHash("sha256");
    await pipeline(createReadStream(path), hash);
    return this.copy({ size, content_type, checksum_sha256: hash.digest("hex"), path });
  }

  close(session: StorageSession): void {
    this.sessions.delete(session.token);
    this.remove(session);
  }

  copy(file: StoredFile): StoredFile {
    const path = this.newPath();
    linkSync(file.path, path);
    return { ...file, path };
  }

  remove(file: { path: string } | undefined): void {
    if (file) rmSync(file.path, { force: true });
  }

  /** An address at which anybody who knows it can read the file, until it expires or the file is deleted. */
  link(file: StoredFile, lifetimeMs = LINK_LIFETIME_MS): string {
    const token = randomId("obj");
    this.links.set(token, { file, expiresAt: this.clock.now() + lifetimeMs });
    return `${this.origins.api}/storage/objects/${token}`;
  }

  linked(token: string): StoredFile | undefined {
    const link = this.links.get(token);
    return link && link.expiresAt > this.clock.now() && existsSync(link.file.path) ? link.file : undefined;
  }

  newPath(): string {
    mkdirSync(this.folder, { recursive: true, mode: 0o700 });
    return join(this.folder, randomId("file"));
  }

  dispose(): void {
    rmSync(this.folder, { recursive: true, force: true, maxRetries: 3 });
  }
}
