/*
 * Checks how the start gate orders camera writes and capture starts. A helper leaves the writes
 * open so that a test can settle them by hand, and records each start and each reported state.
 */
import { expect, test } from "vitest";
import type { CaptureSource } from "#contract/capture.ts";
import type { SettingsPatch } from "#contract/desktopApi.ts";
import { type CameraWriteState, createCameraStartGate } from "./startGate.ts";

const source = { id: "window-1" } as CaptureSource;

function gateWithOpenWrites() {
  // The gate calls the update function within `write` itself, so an entry is here as soon as
  // `write` returns, in call order.
  const writes: { patch: SettingsPatch; settle: () => void; fail: () => void }[] = [];
  const started: string[] = [];
  const states: CameraWriteState[] = [];
  const gate = createCameraStartGate(
    (patch) =>
      new Promise<void>((settle, reject) =>
        writes.push({ patch, settle, fail: () => reject(new Error("disk full")) }),
      ),
    async ({ id }) => void started.push(id),
    (state) => states.push(state),
  );
  return { gate, writes, started, states };
}

/**
 * A timer fires only after the queued promise callbacks have run, so the gate has reacted by then.
 */
const turn = () => new Promise((resolve) => setTimeout(resolve));

test("a start waits for the writes before it, in whatever order they settle, and for none after it", async () => {
  const { gate, writes, started, states } = gateWithOpenWrites();
  gate.write({ cameraEnabled: true });
  gate.write({ cameraDevice: { id: "a", label: "Desk" } });
  const start = gate.start(source);
  gate.write({ cameraEnabled: false });

  // The second write settles first; the start must still wait for the first.
  writes[1]!.settle();
  await turn();
  expect(started).toEqual([]);
  writes[0]!.fail();
  await start;
  expect(started).toEqual(["window-1"]);

  expect(states.at(-1)).toEqual({ pending: true, wanted: false });
  writes[2]!.settle();
  await turn();
  expect(states.at(-1)).toEqual({ pending: false });
  // Four reports for three writes: one as each begins, and one when the last is done. The second
  // is undefined because that patch changes only the device.
  expect(states.map((state) => state.wanted)).toEqual([true, undefined, false, undefined]);
});

test("a write refused at once still lets the session start", async () => {
  const started: string[] = [];
  const gate = createCameraStartGate(
    () => {
      // Thrown directly instead of returned as a rejected promise, which covers the other way a
      // write can fail.
      throw new Error("refused");
    },
    async ({ id }) => void started.push(id),
    () => {},
  );
  await gate.write({ cameraEnabled: true });
  await gate.start(source);
  expect(started).toEqual(["window-1"]);
});
