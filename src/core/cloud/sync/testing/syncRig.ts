import { randomBytes, randomUUID } from "node:crypto";
import { readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { AccountApiClient } from "#core/account/index.ts";
import { rawClip } from "#core/library/testing/clips.ts";
import { RenderService } from "#core/render/index.ts";
import { ampleRoom } from "#core/shell/testing/ampleRoom.ts";
import type { ClipRecord } from "#model/clip.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { readCloudProject } from "../../project/savedProject.ts";
import { LibrarySources, type LibrarySourcesOptions } from "../../sources/librarySources.ts";
import { sessionAddressCheck } from "../../storage/sessionAddress.ts";
import { CloudClipSync } from "../cloudClipSync.ts";
import { CloudSyncJournal } from "../journal.ts";
import type { BlockedReason } from "../queueRules.ts";

export const INSTALLATION = { id: randomUUID(), label: "Desk", platform: "linux", app_version: "1" };

interface SignIn {
  origin: string;
  accountId: string;
  accessToken: string;
  /** Absent: that of `INSTALLATION`. */
  installationId?: string;
}

/** One computer's library and upload queue, with real files, and a clock and a consent that a test sets. */
export class SyncRig {
  readonly clips = new Map<string, ClipRecord>();
  readonly lostIds = new Set<string>();
  readonly library = {
    getClip: (id: string) => this.clips.get(id),
    getListedClip: (id: string) => this.clips.get(id),
    isClipMissing: (id: string) => this.lostIds.has(id),
    changeClip: async () => {},
  };
  readonly consent = { blocked: null as BlockedReason | null, mediaTracks: false };
  /** The only one in the library. */
  layout?: ClipLayout;
  now = Date.now();
  journal!: CloudSyncJournal;
  cloud!: CloudClipSync;
  room: LibrarySourcesOptions["room"] = ampleRoom;

  constructor(
    readonly folder: string,
    public signIn: SignIn,
  ) {
    this.start();
  }

  file(bytes: number, ending: string): string {
    const path = join(this.folder, randomUUID() + ending);
    writeFileSync(path, randomBytes(bytes));
    return path;
  }

  /** A clip whose recording is one file, with a still. */
  addClip(bytes = 1000, fields: Partial<ClipRecord> = {}): ClipRecord {
    const media = { rawPath: this.file(bytes, ".mp4"), thumbnailPath: this.file(100, ".jpg") };
    const clip = rawClip({ id: randomUUID(), ...media, ...fields });
    this.clips.set(clip.id, clip);
    return clip;
  }

  change(id: string, fields: Partial<ClipRecord> | undefined): ClipRecord {
    const clip = { ...this.clips.get(id)!, ...fields };
    this.clips.set(id, clip);
    this.cloud.noteChange(id);
    return clip;
  }

  /** Lets every backoff run out, and the queue work until it has nothing left to do. */
  async later(milliseconds = 3_600_000): Promise<void> {
    this.now += milliseconds;
    await this.cloud.reconcile();
    await this.cloud.idle();
  }

  async stop(): Promise<void> {
    await this.cloud.dispose();
    await this.cloud.idle();
    await this.journal.close();
  }

  /**
   * When it is killed, the application loses what is not on disk yet. The service may still do what it was asked for.
   */
  async restart(how: "quit" | "kill" = "quit"): Promise<void> {
    const journal = () => readdirSync(this.folder).filter((name) => /^cloud-sync-journal.*json$/.test(name));
    const onDisk = journal().map(
      (name) => [join(this.folder, name), readFileSync(join(this.folder, name))] as const,
    );
    await this.stop();
    if (how === "kill") {
      for (const name of journal()) rmSync(join(this.folder, name));
      for (const [path, content] of onDisk) writeFileSync(path, content);
    }
    this.start();
    await this.cloud.refreshGate();
  }

  private start(): void {
    const { origin } = this.signIn;
    const clock = { now: () => this.now };
    const api = new AccountApiClient({
      baseUrl: origin,
      appVersion: "1",
      installationId: this.signIn.installationId ?? INSTALLATION.id,
      retry: { baseDelayMs: 1 },
    });
    api.bindTokens({
      signInCount: 1,
      getAccessToken: async () => this.signIn.accessToken,
      refreshAccessToken: async () => false,
      endRevoked: async () => {},
    });
    const reverse = async (text: string) => [...text].reverse().join("");
    this.journal = new CloudSyncJournal({
      directory: this.folder,
      clock,
      secretBox: { seal: reverse, open: reverse },
    });
    this.cloud = new CloudClipSync({
      accountId: this.signIn.accountId,
      api,
      journal: this.journal,
      gate: {
        blockedReason: () => this.consent.blocked,
        mediaTracksConsented: () => this.consent.mediaTracks,
        autoUploadEnabled: () => true,
        isNewClip: () => true,
      },
      clips: this.library,
      sources: new LibrarySources({
        renderer: new RenderService({ tempRoot: this.folder }),
        getLayout: () => this.layout,
        changeClip: async (id, change) => this.change(id, change(this.clips.get(id)!)),
        cloudAccountId: () => this.signIn.accountId,
        getCloudProject: (id) => readCloudProject(api, id),
        stagingDirectory: join(this.folder, "temp", "uploads"),
        room: { forCopy: (...copy) => this.room.forCopy(...copy) },
      }),
      checkSessionAddress: sessionAddressCheck(origin),
      appVersion: "1",
      siteOrigin: "https://site.example",
      clock,
      sleep: async () => {},
    });
  }
}
