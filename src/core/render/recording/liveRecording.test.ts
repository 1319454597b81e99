import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { findStretch } from "./liveRecording.ts";

const cluster = (second: number) => {
  const bytes = Buffer.alloc(10_000, `second ${second} `);
  Buffer.from("1f43b67501ffffffffffffffe784", "hex").copy(bytes);
  bytes.writeUInt32BE(second * 1000, 14);
  return bytes;
};

test.each([
  ["in the middle of hours", 1800, 1860, 1771, 1890],
  ["at the beginning", 3, 5, 0, 35],
  ["at the end", 3590, 3700, 3561, 3599],
])("a stretch %s is found and keeps its time", async (_, from, until, first, last) => {
  const folder = mkdtempSync(join(tmpdir(), "velmora-live-"));
  const recording = join(folder, "live.webm");
  const clusters = Array.from({ length: 3600 }, (_, second) => cluster(second));
  writeFileSync(recording, Buffer.concat([Buffer.from("head"), ...clusters]));
  const written = readFileSync(recording);
  const parts = (await findStretch(recording, from, until)).map((part) =>
    written.subarray(part.from, part.to),
  );
  const expected = Buffer.concat([Buffer.from("head"), ...clusters.slice(first, last + 1)]);
  expect(Buffer.concat(parts).equals(expected)).toBe(true);
});
