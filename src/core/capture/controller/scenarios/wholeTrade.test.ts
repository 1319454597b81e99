import { expect, test, vi } from "vitest";
import { openSimulatedSession, playableSeconds } from "../testing/simulatedSession.ts";

test("a trade on the chart becomes a clip with playable footage", { timeout: 60_000 }, async () => {
  const { store, notices, close } = await openSimulatedSession({
    steps: [
      { at: 2, do: "trade", quantity: 2 },
      { at: 3, do: "trade", quantity: 3 },
      { at: 4, do: "trade", quantity: 0 },
    ],
  });
  try {
    await vi.waitFor(() => expect(notices).not.toEqual([]), 30_000);
    expect(notices).toEqual([
      { level: "success", title: "Trade recorded", message: "NQ1! is ready to export from your library." },
    ]);
    const clips = store.getClips();
    expect(clips).toMatchObject([{ symbol: "NQ1!", side: "long", quantity: 3, hasGaps: false }]);
    const [clip] = clips;
    expect(clip?.detection?.evidence).not.toEqual([]);
    expect(playableSeconds(clip!.segments)).toBeCloseTo(clip!.durationSeconds, 0);
  } finally {
    await close();
  }
});
