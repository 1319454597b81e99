import { expect, test } from "vitest";
import { openSimulatedSession, playableSeconds } from "../testing/simulatedSession.ts";

test("a trade whose helper was killed is one clip with footage of both processes", async () => {
  const { store, notices, play, keptSegments, killHelper, close } = await openSimulatedSession({
    at: 1,
    do: "trade",
    quantity: -1,
  });
  const footageOfTheTrade = (sinceMs?: number) => expect.poll(() => keptSegments(sinceMs)).toBeGreaterThan(1);
  try {
    await footageOfTheTrade();
    killHelper();
    await footageOfTheTrade(Date.now());
    play({ at: 0, do: "trade", quantity: 0 });
    const titles = () => notices.map(({ title }) => title);
    await expect.poll(titles).toContain("Trade recorded");
    expect(notices).toMatchObject([
      {
        title: "Capture helper restarted",
        message: expect.stringContaining("the footage from before the restart is already in its clip."),
      },
      { level: "warning", title: "Trade recorded", message: expect.stringContaining("has a gap") },
    ]);
    const clips = store.getClips();
    expect(clips).toMatchObject([{ side: "short", quantity: 1, hasGaps: true, status: "raw" }]);
    const { segments } = clips[0]!;
    const recordings = new Set(segments.map(({ initializationPath }) => initializationPath));
    expect(recordings.size).toBe(2);
    for (const recording of recordings) {
      const ofOneProcess = segments.filter(({ initializationPath }) => initializationPath === recording);
      expect(playableSeconds(ofOneProcess)).toBeGreaterThan(0);
    }
  } finally {
    await close();
  }
});
