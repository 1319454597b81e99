import type { CLIP_STATES } from "../account/section.ts";

/** What core and service say to each other about the clips of a cloud library. */

export type Direction = "long" | "short" | "unknown";
export const OBJECT_KINDS = ["source", "export", "thumbnail", "editable_source", "editable_camera"] as const;
export type ObjectKind = (typeof OBJECT_KINDS)[number];

export interface Page<T> {
  items: T[];
  next_cursor: string | null;
}

export interface PnlReading {
  amount: number | null;
  unit: "currency" | "ticks" | "points" | "percent" | "unknown";
  currency: string | null;
  /** Read from the chart's position label. */
  proven: boolean;
}

interface TradeFacts {
  symbol: string | null;
  direction: Direction;
  opened_at: string | null;
  closed_at: string | null;
  pnl: PnlReading;
}

export interface CreateClipRequest extends TradeFacts {
  id: string;
  origin: string;
  origin_version: string;
  captured_at: string;
  duration_ms: number | null;
  width: number | null;
  height: number | null;
  codec: string | null;
  tags: string[];
  edit_spec_version: null;
}

export interface UpdateClipRequest extends Partial<TradeFacts> {
  /** The change is refused when the record is no longer at this version. */
  if_updated_at?: string;
}

export interface StoredObject {
  content_type: string;
  size: number;
  checksum_sha256: string;
}

export interface CloudClipRecord extends TradeFacts {
  /** The local clip's id. */
  id: string;
  /** The only id that is unique across accounts; it addresses the public page. */
  cloud_id: string;
  account_id: string;
  state: (typeof CLIP_STATES)[number];
  canonical_symbol: string | null;
  captured_at: string;
  duration_ms: number | null;
  objects: Partial<Record<ObjectKind, StoredObject>>;
  project_available: boolean;
  project_revision: number | null;
  post: { views: number } | null;
  /** The record's version. */
  updated_at: string;
}

/** A clip as the public profile shows it. */
export interface PublicClip {
  /** The cloud id. */
  id: string;
  handle: string;
  display_name: string;
  avatar_url: string | null;
  symbol: string | null;
  direction: Direction;
  pnl: PnlReading;
  captured_at: string;
  duration_ms: number | null;
  width: number | null;
  height: number | null;
  video_url: string;
  thumbnail_url: string | null;
  views: number;
  posted_at: string;
}

export interface CreateUploadRequest {
  object_kind: ObjectKind;
  content_type: string;
  size: number;
  export_profile?: "desktop_custom";
}

export interface UploadSession {
  upload_id: string;
  /** Whoever knows it can write to the object: a secret. */
  session_uri: string;
  expires_at: string;
  chunk_size_hint?: number;
}

export interface ProjectObject {
  object_kind: "editable_source" | "editable_camera";
  bytes: number;
  sha256: string;
  content_type: string;
}

/** Recipe and inputs were written by another device: whoever reads them checks them. */
export interface CloudClipProject {
  clip_id: string;
  recipe_version: 1;
  recipe: unknown;
  inputs: unknown[];
  revision: number;
  source: ProjectObject;
  camera?: ProjectObject;
  source_job_id?: string;
}

export interface PutProjectRequest {
  recipe_version: 1;
  recipe: unknown;
  inputs: unknown[];
  source_checksum_sha256: string;
  camera_checksum_sha256?: string;
  expected_revision: number;
}

export interface ClipMetadataRequest {
  observed: object;
  events: object[];
  captured_with: string;
}
