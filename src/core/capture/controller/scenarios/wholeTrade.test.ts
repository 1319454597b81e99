import { expect, test } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { openSimulatedSession, playableSeconds } from "../testing/simulatedSession.ts";

test("a trade on the chart becomes a clip with playable footage", async () => {
  const { store, controller, notices, play, keptSegments, close } = await openSimulatedSession({
    at: 1,
    do: "trade",
    quantity: 2,
  });
  const seen = (size: number) =>
    eventually(() => expect(controller.getStatus().chartWatcher.currentPosition).toBe(size));
  try {
    await seen(2);
    play({ at: 0, do: "trade", quantity: 3 });
    await seen(3);
    play({ at: 0, do: "trade", quantity: 0 });
    await eventually(() => expect(notices).not.toEqual([]));
    expect(notices).toMatchObject([
      { level: "success", title: "Trade recorded", message: "NQ1! is ready to export from your library." },
    ]);
    const clips = store.getClips();
    expect(clips).toMatchObject([{ symbol: "NQ1!", side: "long", quantity: 3, hasGaps: false }]);
    const [clip] = clips;
    expect(clip?.detection?.evidence).not.toEqual([]);
    await eventually(() => expect(keptSegments(), "held twice").toBe(0));
    expect(playableSeconds(clip!.segments)).toBeCloseTo(clip!.durationSeconds, 0);
  } finally {
    await close();
  }
});
