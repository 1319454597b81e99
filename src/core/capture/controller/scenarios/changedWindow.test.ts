import { setTimeout as pause } from "node:timers/promises";
import { expect, test } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { openSimulatedSession, pictureSize } from "../testing/simulatedSession.ts";

const about = (value: number) => expect.closeTo(value);

test("a window that is resized in a trade, and then closed with its program", {
  timeout: 120_000,
}, async () => {
  const { store, controller, notices, play, close } = await openSimulatedSession(
    { at: 1, do: "trade", quantity: 2 },
    { x: 0, y: 0.5, width: 0.9, height: 0.5, framedIn: { width: 320, height: 180 } },
  );
  const seen = (size: number) =>
    eventually(() => expect(controller.getStatus().chartWatcher.currentPosition).toBe(size));
  const recorded = (clips: number) =>
    eventually(() => {
      expect(notices.filter(({ title }) => title === "Trade recorded")).toHaveLength(clips);
    });
  try {
    await seen(2);
    play({ at: 0, do: "resize-window", width: 480, height: 100, scale: 2 });
    play({ at: 0, do: "trade", quantity: 0 });
    await recorded(1);
    play({ at: 0, do: "trade", quantity: -1 });
    await seen(-1);
    play({ at: 0, do: "trade", quantity: 0 });
    await recorded(2);
    const sizes = store.getClips().map(({ segments }) => [...new Set(segments.map(pictureSize))]);
    expect(sizes[0], "the newer trade").toEqual(["480x100"]);
    expect(sizes[1]![0]).toBe("320x180");
    // In points the window is smaller. At its side the region leaves out as much as before, at its top it cannot.
    const [next, resized] = store.getClips();
    expect(resized).toMatchObject({ region: { y: 0.5, width: 0.9 }, awaitsLook: true });
    expect(next).toMatchObject({
      region: { y: about(0.75), width: about(1 - (0.1 * 320) / 240) },
      awaitsLook: true,
    });

    notices.length = 0;
    play({ at: 0, do: "close-window" });
    await eventually(() => expect(notices).not.toEqual([]));
    // Told once, and not with every report.
    await pause(2500);
    expect(notices).toEqual([
      {
        level: "warning",
        title: "Capture warning",
        message: expect.stringMatching(/^The recorded program was closed.*choose its window again\.$/),
      },
    ]);
  } finally {
    await close();
  }
});
