import { vi } from "vitest";
import type { DesktopApi } from "#contract/desktopApi.ts";
import { devClip, devClips } from "../../testing/clips.ts";
import { createDesktopStub, type StubOptions } from "../../testing/desktopStub.ts";
import type { AppFields } from "../state.ts";
import { useVelmoraStore } from "../store.ts";

/** A fresh store over a desktop in memory. `answers` replaces single operations of that desktop. */
export async function startStore(answers: Partial<DesktopApi> = {}, options: StubOptions = {}) {
  const stub = Object.assign(createDesktopStub({ clips: devClips(3), ...options }), answers);
  vi.stubGlobal("window", { velmora: stub });
  useVelmoraStore.setState(useVelmoraStore.getInitialState(), true);
  await useVelmoraStore.getState().initialize();
  return { stub, store: useVelmoraStore };
}

export const state = () => useVelmoraStore.getState();
export const toastTitles = (from: Pick<AppFields, "toasts"> = state()) =>
  from.toasts.map((toast) => toast.title);

/** A promise that the test settles itself. */
export function deferred<Value>() {
  let resolve!: (value: Value) => void;
  let reject!: (reason: unknown) => void;
  const promise = new Promise<Value>((...settle) => {
    [resolve, reject] = settle;
  });
  return { promise, resolve, reject };
}

export const remoteClip = devClip(50, {
  rawPath: undefined,
  exportPath: undefined,
  cloudSource: { accountId: "owner", remote: true, downloadState: "pending" },
});
