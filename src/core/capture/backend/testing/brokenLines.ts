/*
 * Builds one faulty protocol line from a seed, so the same seed gives the same line again. A line
 * is either a whole envelope with a wrong shape or random pieces that are no JSON.
 */
import { seededRandom } from "#core/common/testing/seededRandom.ts";

/** A repeatable stream of lines that no helper should send; tests only. */
const PIECES = [
  ...'{}[]",:\\0-9etrufalsn \t\u0000é漢🂡'.split(""),
  '"type":"event"',
  '"event":',
  '"id":',
  '"ok":true',
  '"result":',
  "__proto__",
  "1e999",
  "null",
];
/**
 * These parse as JSON, so only the checks on their shape can refuse them.
 */
const ENVELOPES = [
  "null",
  "42",
  '"hello"',
  "[]",
  "{}",
  '{"type":"event"}',
  '{"type":"event","event":7}',
  '{"type":"event","event":null,"result":{}}',
  '{"type":"response"}',
  '{"type":"response","id":"unknown","ok":"yes"}',
  '{"type":"response","id":{},"ok":true}',
  '{"__proto__":{"type":"event"},"id":"constructor"}',
  '{"type":"request","id":"1","command":"shutdown"}',
];

export function brokenLine(seed: number): string {
  const next = seededRandom(seed);
  const pick = (from: string[]) => from[Math.floor(next() * from.length)]!;
  if (next() < 0.3) return pick(ENVELOPES);
  let line = next() < 0.5 ? '{"type":"event","event":"position",' : "";
  // Runs down to zero inclusive, which makes 1 to 30 pieces.
  for (let length = Math.floor(next() * 30); length >= 0; length--) line += pick(PIECES);
  // No JSON text ends in an exclamation mark, so even pieces that happen to fit together stay
  // invalid.
  return `${line}!`;
}
