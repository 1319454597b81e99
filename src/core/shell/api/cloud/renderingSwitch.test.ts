import { expect, test } from "vitest";
import { eventually } from "#core/common/testing/eventually.ts";
import { onlineDesk } from "./testing/onlineDesk.ts";

const PREFERENCES = "PATCH /v1/me/preferences";

async function desk({ enabled = true } = {}) {
  const computer = await onlineDesk({ isFilmed: true });
  const { store, trader, start } = computer;
  trader.cloud_rendering_enabled = enabled;
  const application = await start();
  await application.signIn();
  const isOn = () => store.getSettings().cloudRenderingEnabled;
  await eventually(() => expect(isOn()).toBe(enabled));
  return { ...application, ...computer, isOn };
}

test("“off” is not undone by the next sign-in, which tells the service of it", async () => {
  const { send, signIn, rendering, renders, trader, isOn } = await desk();
  await send({ type: "account.logout" });
  await rendering.turn(false);
  await signIn();
  await renders.snapshot();
  expect(isOn()).toBe(false);
  await eventually(() => expect(trader.cloud_rendering_enabled).toBe(false));
});

test("“off” waits for no service, which hears of it after a restart", async () => {
  const { faults, rendering, trader, quit, start, isOn } = await desk();
  faults.restFor(60, "none");
  await rendering.turn(false);
  expect(isOn()).toBe(false);
  await quit();
  faults.heal();
  const { renders } = await start();
  await eventually(() => expect(trader.cloud_rendering_enabled).toBe(false));
  await renders.snapshot();
  expect(isOn()).toBe(false);
});

test("“on” needs the service's answer, and gives way to an “off” that comes before it", async () => {
  const { faults, rendering, trader, isOn } = await desk({ enabled: false });
  faults.fail(PREFERENCES, { status: 503 });
  await expect(rendering.turn(true)).rejects.toThrow();
  const { reached, release } = faults.hold(PREFERENCES, "after");
  const turningOn = rendering.turn(true);
  await reached;
  expect(trader.cloud_rendering_enabled).toBe(true);
  await rendering.turn(false);
  release();
  await turningOn;
  await eventually(() => expect(trader.cloud_rendering_enabled).toBe(false));
  expect(isOn()).toBe(false);
});

test("one account's “off” does not reach the next one on this computer", async () => {
  const { faults, staff, signIn, rendering, renders, isOn } = await desk();
  staff.cloud_rendering_enabled = true;
  faults.restFor(60, "none");
  await rendering.turn(false);
  faults.heal();
  await signIn(staff);
  // A list that is asked for while the first account's “off” still goes out is not followed, but the next one is.
  await eventually(async () => {
    await renders.snapshot();
    expect([isOn(), staff.cloud_rendering_enabled]).toEqual([true, true]);
  });
  await signIn();
  await renders.snapshot();
  expect(isOn()).toBe(false);
});

test("the cloud can be chosen for one export with the switch off, until it is switched off again", async () => {
  const { clip, store, faults, state, renderClip, rendering } = await desk({ enabled: false });
  const { reached, release } = faults.hold("PUT /storage/uploads/:token");
  const exporting = renderClip(clip.id, "clean", { exportMode: "cloud" });
  await reached;
  await rendering.turn(true);
  await rendering.turn(false);
  release();
  await exporting;
  expect(store.getClip(clip.id)?.exportPath).not.toContain("-cloud-");
  await renderClip(clip.id, "clean", undefined);
  expect(state.renders.all).toHaveLength(1);
  await renderClip(clip.id, "clean", { exportMode: "cloud" });
  expect(store.getClip(clip.id)?.exportPath).toContain("-cloud-");
});
