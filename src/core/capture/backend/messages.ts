/*
 * Turns one line of JSON from a helper into a hello, an event or an answer. The lenient and the
 * strict reader share the same builders and differ in what they let through: the lenient one skips
 * what it does not know and takes answers only for requests still waiting, the strict one throws.
 * Neither judges the content of a hello; its receiver does that, with versionMismatch for the
 * protocol version.
 */
import { CAPTURE_PROTOCOL_VERSION, type JsonObject, type NativeEvent } from "#contract/helperProtocol.ts";
import { isRecord } from "#model/isRecord.ts";
import type { Answer } from "./pendingRequests.ts";

export type HelperMessage =
  | { type: "hello"; hello: JsonObject | undefined }
  | { type: "event"; event: NativeEvent }
  | { type: "answer"; answer: Answer };

const objectOrNone = (value: unknown): JsonObject | undefined => (isRecord(value) ? value : undefined);
export const textOrNone = (value: unknown): string | undefined =>
  typeof value === "string" ? value : undefined;
/**
 * Zero and negative numbers are excluded because process.kill takes them to mean process groups.
 */
export const isProcessId = (value: unknown): value is number =>
  Number.isSafeInteger(value) && (value as number) > 0;

const readEvent = (line: JsonObject): HelperMessage =>
  line.event === "hello"
    ? { type: "hello", hello: objectOrNone(line.result) }
    : {
        type: "event",
        event: { type: "event", event: line.event as string, result: objectOrNone(line.result) ?? {} },
      };
/**
 * An answer without ok counts as a success with an empty result when read leniently. The strict
 * reader has already insisted on a boolean.
 */
const readAnswer = (line: JsonObject, id: string): HelperMessage => ({
  type: "answer",
  answer: {
    id,
    ok: line.ok !== false,
    result: objectOrNone(line.result) ?? {},
    error: textOrNone(line.error),
  },
});

/** Takes what it can understand and answers null for the rest; throws only for text that is no JSON. */
export function readLeniently(text: string, isPending: (id: unknown) => id is string): HelperMessage | null {
  const line: unknown = JSON.parse(text);
  if (!isRecord(line)) return null;
  const isEvent = line.type === "event" && typeof line.event === "string" && line.event !== "";
  // Tested before the id, so that a hello is not taken for an answer, whatever id it carries.
  if (isEvent && line.event === "hello") return readEvent(line);
  // A waiting id outweighs the type: even a line marked as an event settles the request.
  if (isPending(line.id)) return readAnswer(line, line.id);
  return isEvent ? readEvent(line) : null;
}

/** Throws when the line is anything but a well-formed message. The helper is then ended, with this error as the reason. */
export function readStrictly(text: string): HelperMessage {
  const line: unknown = JSON.parse(text);
  if (isRecord(line)) {
    if (line.type === "event" && typeof line.event === "string") return readEvent(line);
    if (line.type === "response" && typeof line.id === "string" && typeof line.ok === "boolean")
      return readAnswer(line, line.id);
  }
  throw new Error("Invalid protocol envelope.");
}

/** Why a helper with this protocol version cannot be used. */
export function versionMismatch(hello: JsonObject, helper: "helper" | "Windows helper"): string | undefined {
  const { protocolVersion } = hello;
  if (protocolVersion === CAPTURE_PROTOCOL_VERSION) return undefined;
  // A version sent as the text "2" is a mismatch too and is reported as vunknown.
  const reported = typeof protocolVersion === "number" ? protocolVersion : "unknown";
  return `Protocol mismatch: Velmora speaks v${CAPTURE_PROTOCOL_VERSION} but the ${helper} reports v${reported}.`;
}
