import { randomUUID } from "node:crypto";
import type {
  CloudClipProject,
  CloudClipRecord,
  CreateClipRequest,
  ObjectKind,
  ProjectObject,
  PublicClip,
} from "#contract/service/clips.ts";
import { type Account, avatarUrl } from "../accounts.ts";
import type { ServiceClock } from "../clock.ts";
import { Refusal } from "../refusal.ts";
import type { ObjectStore, StorageSession, StoredFile } from "./objectStore.ts";

export interface CloudClip {
  account: Account;
  cloud_id: string;
  /** Rises with each clip. A page of a list goes on below the number at which the page before ended. */
  number: number;
  facts: CreateClipRequest;
  objects: Partial<Record<ObjectKind, StoredFile>>;
  uploads: ClipUpload[];
  project?: CloudClipProject;
  metadata?: { observed: object; events: { label: string; at_seconds: number }[] };
  post?: Post;
  /** The views of the post. They are kept when it is taken down. */
  views: number;
  updated_at: string;
}

interface ClipUpload {
  id: string;
  kind: ObjectKind;
  session: StorageSession;
  finalized: boolean;
}

/** A clip's public copies, which stay when the library's own files change. */
interface Post {
  number: number;
  posted_at: string;
  video: PublicFile;
  poster?: PublicFile;
}
type PublicFile = StoredFile & { url: string };

/** The cloud libraries of all accounts. */
export class ClipLibrary {
  readonly all = new Set<CloudClip>();
  private lastNumber = 0;

  constructor(
    private readonly clock: ServiceClock,
    private readonly storage: ObjectStore,
  ) {}

  /** Newest first. */
  of(account: Account): CloudClip[] {
    return [...this.all].filter((clip) => clip.account === account).reverse();
  }

  /** Newest post first. */
  postedBy(account: Account): CloudClip[] {
    const posted = this.of(account).filter(({ post }) => post);
    return posted.sort((one, other) => other.post!.number - one.post!.number);
  }

  /** Finds a clip by its own id or its cloud id. */
  find(account: Account, id: string): CloudClip | undefined {
    return this.of(account).find(({ facts, cloud_id }) => facts.id === id || cloud_id === id);
  }

  add(account: Account, facts: CreateClipRequest): CloudClip {
    if (this.find(account, facts.id)) throw new Refusal(409, "conflict", "This clip exists already.");
    const identity = { account, cloud_id: randomUUID(), number: ++this.lastNumber };
    const clip = { ...identity, facts, objects: {}, uploads: [], views: 0, updated_at: this.clock.iso() };
    this.all.add(clip);
    return clip;
  }

  /** Gives the record a new version. */
  touch(clip: CloudClip): void {
    clip.updated_at = new Date(Math.max(this.clock.now(), Date.parse(clip.updated_at) + 1)).toISOString();
  }

  /** A clip has one video: the newer replaces the older, of whichever kind. */
  store(clip: CloudClip, kind: ObjectKind, file: StoredFile): void {
    for (const replaced of kind === "source" || kind === "export"
      ? (["source", "export"] as const)
      : [kind]) {
      this.storage.remove(clip.objects[replaced]);
      delete clip.objects[replaced];
    }
    clip.objects[kind] = file;
    this.touch(clip);
  }

  /** Posting the same video again keeps its address and its time, and takes the present poster. */
  post(clip: CloudClip): void {
    const { export: exported, source, thumbnail } = clip.objects;
    const video = exported ?? source;
    if (!clip.account.username)
      throw new Refusal(409, "profile_handle_required", "The account has no username.");
    if (!video) throw new Refusal(409, "clip_not_exportable", "The clip has no video.");
    if (clip.post?.video.checksum_sha256 !== video.checksum_sha256) this.unpost(clip);
    clip.post ??= { number: ++this.lastNumber, posted_at: this.clock.iso(), video: this.publish(video) };
    this.storage.remove(clip.post.poster);
    clip.post.poster = thumbnail && this.publish(thumbnail);
    this.touch(clip);
  }

  unpost(clip: CloudClip): void {
    this.storage.remove(clip.post?.video);
    this.storage.remove(clip.post?.poster);
    clip.post = undefined;
    this.touch(clip);
  }

  remove(clip: CloudClip): void {
    this.unpost(clip);
    for (const file of Object.values(clip.objects)) this.storage.remove(file);
    for (const { session } of clip.uploads) this.storage.close(session);
    this.all.delete(clip);
  }

  private publish(file: StoredFile): PublicFile {
    const copy = this.storage.copy(file);
    return { ...copy, url: this.storage.link(copy, Number.POSITIVE_INFINITY) };
  }
}

export function recordOf({ facts, objects, project, post, views, ...clip }: CloudClip): CloudClipRecord {
  return {
    ...facts,
    cloud_id: clip.cloud_id,
    account_id: clip.account.id,
    state: objects.export || objects.source ? "ready" : "upload_pending",
    canonical_symbol: facts.symbol,
    objects: Object.fromEntries(
      Object.entries(objects).map(([kind, { path: _, ...object }]) => [kind, object]),
    ),
    project_available: project !== undefined,
    project_revision: project?.revision ?? null,
    post: post ? { views } : null,
    updated_at: clip.updated_at,
  };
}

/** What the public page shows of a posted clip. */
export function publicClipOf(
  { cloud_id, account, facts, post, views }: CloudClip,
  siteOrigin: string,
): PublicClip {
  const { symbol, direction, pnl, captured_at, duration_ms, width, height } = facts;
  return {
    id: cloud_id,
    symbol,
    direction,
    pnl,
    captured_at,
    duration_ms,
    width,
    height,
    views,
    handle: account.username ?? "",
    display_name: account.profile.display_name,
    avatar_url: avatarUrl(account, siteOrigin),
    video_url: post!.video.url,
    thumbnail_url: post!.poster?.url ?? null,
    posted_at: post!.posted_at,
  };
}

export function projectObject(
  clip: CloudClip,
  object_kind: ProjectObject["object_kind"],
  sha256: string,
): ProjectObject {
  const file = clip.objects[object_kind];
  if (file?.checksum_sha256 !== sha256) throw new Refusal(409, "conflict", "That recording has not arrived.");
  return { object_kind, bytes: file.size, sha256, content_type: file.content_type };
}
