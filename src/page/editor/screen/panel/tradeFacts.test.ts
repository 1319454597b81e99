import { expect, test } from "vitest";
import type { MergeInfo, Side } from "#model/clip.ts";
import { devClip } from "../../../testing/clips.ts";
import { tradeFacts } from "./tradeFacts.ts";

test("a merged clip tells of all its trades and of what has a camera, and was in trade for as long as they were", () => {
  const trade = (side: Side, quantity: number, openedAt: string, closedAt: string) => ({
    clipId: openedAt,
    symbol: "ES1!",
    side,
    quantity,
    openedAt,
    closedAt,
    durationSeconds: 40,
  });
  const parts = [
    trade("short", 2, "2026-01-02T15:00:00Z", "2026-01-02T15:00:30Z"),
    trade("long", 2, "2026-01-02T10:00:00Z", "2026-01-02T10:01:00Z"),
  ];
  const merged = devClip(0, {
    symbol: "ES1!",
    side: "short",
    openedAt: parts[1]!.openedAt,
    closedAt: parts[0]!.closedAt,
    durationSeconds: 80,
    webcamPath: "/camera.mp4",
    webcamHasAudio: true,
    merge: {
      parts,
      filmed: [{ start: 0.3, end: 80 }],
      voiced: [{ start: 0, end: 40 }],
    } as Partial<MergeInfo> as MergeInfo,
  });
  expect(tradeFacts(merged)).toMatchObject({
    symbol: "ES1!",
    side: "Short + Long",
    quantity: "2",
    "in trade": "1:30.0",
    "media on disk": "2 parts · 80.0s",
    camera: "Recorded, with audio in parts",
  });
});

test("what was never observed is a dash, and media on disk are the recorded parts alone", () => {
  const { symbol, ...facts } = tradeFacts(devClip(0, { symbol: "", openedAt: "?", durationSeconds: 30 }));
  expect([symbol, facts.started, facts["media on disk"]]).toEqual(["—", "—", "0 parts · 0.0s"]);
});

test.each([
  ["Recorded, with audio", { webcamHasAudio: true }],
  ["Recorded, with audio in parts", { webcamHasAudio: true, voiced: [{ start: 0, end: 9 }] }],
  ["Recorded in parts, with audio", { webcamHasAudio: true, filmed: [{ start: 0, end: 9 }] }],
  ["Audio only", { webcamHasAudio: true, filmed: [], voiced: [{ start: 0, end: 30 }] }],
  ["Recorded", { webcamHasAudio: false }],
])("the card says of the camera: %s", (told, facts) => {
  expect(tradeFacts(devClip(0, { webcamPath: "/camera.webm", durationSeconds: 30, ...facts })).camera).toBe(
    told,
  );
});

test("a very small quantity is written out, not as a power of ten", () => {
  expect(tradeFacts(devClip(0, { quantity: 0.0000005 })).quantity).toBe("0.0000005");
});

test("a position that goes on from an earlier session began there", () => {
  const [heldSince, openedAt, closedAt] = [
    "2026-01-02T20:00:00Z",
    "2026-01-05T14:00:00Z",
    "2026-01-05T14:05:00Z",
  ];
  const times = ({ started, day, "in trade": held }: ReturnType<typeof tradeFacts>) => [started, day, held];
  expect(times(tradeFacts(devClip(0, { heldSince, openedAt, closedAt })))).toEqual(
    times(tradeFacts(devClip(0, { openedAt: heldSince, closedAt }))),
  );
});
