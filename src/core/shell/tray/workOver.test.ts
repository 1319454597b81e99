import { expect, onTestFinished, test } from "vitest";
import type { CaptureStatus } from "#contract/capture.ts";
import { ClipStore } from "#core/library/index.ts";
import { rawClip, temporaryFolder } from "#core/library/testing/clips.ts";
import { workOver } from "./workOver.ts";

test("the work is over once the session's last trade is exported", async () => {
  const store = new ClipStore(`${temporaryFolder(onTestFinished)}/state.json`);
  await store.upsertClip(rawClip({ id: "waits for room", status: "failed", awaitsExport: true }));
  const awaitedClipIds = ["a"];
  const controller = { isSessionOver: false, getStatus: () => ({ awaitedClipIds }) as CaptureStatus };
  let isOver = false;
  const over = workOver(controller, store).then(() => {
    isOver = true;
  });
  const steps: (() => unknown)[] = [
    () => Object.assign(controller, { isSessionOver: true }),
    () => store.upsertClip(rawClip({ id: "a", awaitsExport: true })).then(() => awaitedClipIds.pop()),
    () => store.upsertClip(rawClip({ id: "a", status: "rendering" })),
  ];
  for (const step of steps) {
    await step();
    await new Promise((resolve) => setTimeout(resolve, 1100));
    expect(isOver).toBe(false);
  }
  await store.upsertClip(rawClip({ id: "a", status: "ready" }));
  await over;
});
