import { createHash } from "node:crypto";

/** A trade always maps to one clip id: the name-based UUID (version 5) of its session id. */
const CLIP_NAMESPACE = "6f9d3d3c-8f2a-4b1e-9a7c-2d5e0f4b6a81";
const LEGACY_PREFIX = "clip-session-";

export function clipIdForSession(sessionId: string): string {
  const bytes = createHash("sha1").update(uuidBytes(CLIP_NAMESPACE)).update(sessionId, "utf8").digest();
  bytes[6] = (bytes[6]! & 0x0f) | 0x50;
  bytes[8] = (bytes[8]! & 0x3f) | 0x80;
  return formatUuid(bytes);
}

const uuidBytes = (uuid: string): Buffer => Buffer.from(uuid.replaceAll("-", ""), "hex");

function formatUuid(bytes: Uint8Array): string {
  const digits = Buffer.from(bytes.subarray(0, 16)).toString("hex");
  return [
    digits.slice(0, 8),
    digits.slice(8, 12),
    digits.slice(12, 16),
    digits.slice(16, 20),
    digits.slice(20),
  ].join("-");
}

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

export const isClipId = (id: string): boolean => UUID.test(id);

/** Libraries up to schema 4 may have ids of "clip-" and the session's id. */
export const isLegacyId = (clipId: string): boolean =>
  clipId.startsWith(LEGACY_PREFIX) && clipId.length > LEGACY_PREFIX.length;

/** The id that the clip has today. */
export const currentClipId = (clipId: string): string =>
  isLegacyId(clipId) ? clipIdForSession(clipId.slice("clip-".length)) : clipId;
