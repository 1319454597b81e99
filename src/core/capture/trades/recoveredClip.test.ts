import { expect, test } from "vitest";
import type { Delivery } from "./footage.ts";
import { type LeftTrade, rebuiltClip, recoveredOnFootage } from "./recoveredClip.ts";

test("a recovered trade takes its times from the helper; of the markers after the footage only the exit stays, at its end", () => {
  const fragment = { path: "/1.m4s", initializationPath: "/init.mp4" };
  const delivery: Delivery = {
    sessionId: "session-1",
    segments: [{ ...fragment, startedAt: 100, endedAt: 130, durationSeconds: 30 }],
    hasGaps: false,
    enteredAt: 110,
    exitedAt: 131,
    isOrphan: true,
  };
  const left: LeftTrade = {
    sessionId: "session-1",
    clipId: "clip-1",
    symbol: "ES1!",
    side: "short",
    quantity: 3,
    entryPrice: 5000,
    openedAt: "1970-01-01T00:01:49.000Z",
    markers: [
      { id: "setup", type: "setup", offsetSeconds: 0, label: "Setup" },
      { id: "entry", type: "entry", offsetSeconds: 0, label: "Entry" },
      { id: "add", type: "add", offsetSeconds: 5, label: "Add" },
      { id: "late", type: "partial", offsetSeconds: 20.5, label: "Partial" },
    ],
    updatedAt: "1970-01-01T00:02:10.000Z",
  };
  const record = rebuiltClip("clip-1", delivery, left, { template: "clean" });
  const clip = recoveredOnFootage(record, delivery, left, delivery.segments);
  expect(clip).toMatchObject({
    symbol: "ES1!",
    openedAt: "1970-01-01T00:01:50.000Z",
    closedAt: "1970-01-01T00:02:11.000Z",
  });
  expect(clip.markers.map(({ type, offsetSeconds }) => [type, offsetSeconds])).toEqual([
    ["setup", 10],
    ["entry", 10],
    ["add", 15],
    ["exit", 30],
  ]);
});
