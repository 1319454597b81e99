import { beforeEach, expect, test, vi } from "vitest";
import type { AccountCommand } from "#contract/account/commands.ts";
import type { ProfileView } from "#contract/account/profile.ts";
import type { AccountEvent, AccountResult } from "#contract/account/results.ts";
import type { AccountErrorRecord, AccountSection, CloudClipView } from "#contract/account/section.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { devClip } from "../testing/clips.ts";
import { useAccountStore } from "./account/accountStore.ts";
import { connectAccountEvents } from "./accountConnection.ts";
import { useVelmoraStore } from "./store.ts";

const clip = devClip(0);
const section = {
  account: { status: "active", safe_profile: { id: "ann" } },
  cloud: { sync_enabled: true },
  last_error: null,
} as AccountSection;
const failure = (verdict: AccountErrorRecord["verdict"]) =>
  ({ message: "It failed.", verdict }) as AccountErrorRecord;

let push: (event: AccountEvent) => void;
let answer: (command: AccountCommand) => AccountResult;

beforeEach(() => {
  vi.useFakeTimers();
  answer = () => ({ type: "profile", profile: {} as ProfileView });
  const onAccountEvent = (listener: typeof push) => {
    push = listener;
    return () => {};
  };
  const command = async (asked: AccountCommand) => answer(asked);
  vi.stubGlobal("window", { velmoraAccount: { command, onAccountEvent } });
  useAccountStore.setState(useAccountStore.getInitialState(), true);
  useVelmoraStore.setState({ ...useVelmoraStore.getInitialState(), boot: { clips: [clip] } as never }, true);
  const disconnect = connectAccountEvents();
  push({ type: "account-state", payload: section });
  return () => {
    disconnect();
    vi.useRealTimers();
  };
});

const earlier = { posted: true, posted_video: "dawn", to_be_posted: true };
test.each<[string, Partial<CloudClipView>[], object, string[]]>([
  ["made", [{ posted: true }], {}, ["is posted"]],
  ["made while its editor is open, whose button says it", [{ posted: true }], { editorClip: clip }, []],
  ["refused", [{ error: failure("trader") }], {}, ["was not posted"]],
  [
    "waiting for the service, and then made",
    [
      { to_be_posted: true, error: failure("away") },
      { to_be_posted: true, error: failure("away") },
      { posted: true },
    ],
    {},
    ["was not posted", "is posted"],
  ],
  ["called off", [{ to_be_taken_down: true, error: failure("away") }], {}, []],
  [
    "to replace an earlier version, uploaded and made",
    [earlier, { ...earlier, percent: 50 }, { posted: true, posted_video: "noon" }],
    {},
    ["is posted"],
  ],
  [
    "to replace another computer's, and made",
    [
      { to_be_posted: true, posted: true },
      { posted: true, posted_video: "noon" },
    ],
    {},
    ["is posted"],
  ],
  [
    "to replace an earlier version, and refused",
    [earlier, { ...earlier, to_be_posted: false, error: failure("never") }],
    {},
    ["was not posted"],
  ],
  ["to replace an earlier version, and called off", [earlier, { ...earlier, to_be_posted: false }], {}, []],
])("a post that was asked for and is %s is told once", (_, views, screen, told) => {
  useVelmoraStore.setState(screen);
  const { posted, posted_video } = views.includes(earlier) ? earlier : {};
  for (const view of [{ to_be_posted: true, posted, posted_video }, ...views])
    push({ type: "cloud-clip", payload: { clip_id: clip.id, state: "synced", ...view } as CloudClipView });
  const titles = useVelmoraStore.getState().toasts.map(({ title }) => title);
  expect(titles).toEqual(told.map((what) => `${clip.symbol} ${what}`));
});

test("a post that is made before its old clip is listed is told, too", async () => {
  useVelmoraStore.setState({ boot: { clips: [], olderClips: 1 } as never });
  Object.assign(window, { velmora: { readClip: async () => clip } });
  for (const view of [{ to_be_posted: true }, { posted: true }])
    push({ type: "cloud-clip", payload: { clip_id: clip.id, state: "synced", ...view } as CloudClipView });
  await eventually(() =>
    expect(useVelmoraStore.getState().toasts.map(({ title }) => title)).toEqual([`${clip.symbol} is posted`]),
  );
});

test("an outage is over on the screen soon after the service is back", async () => {
  const recovered = answer;
  answer = () => ({ type: "error", error: failure("away"), account: section });
  await useAccountStore.getState().loadProfile();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(useAccountStore.getState()).toMatchObject({ lastError: failure("away"), profile: null });
  answer = recovered;
  await vi.advanceTimersByTimeAsync(16_000);
  expect(useAccountStore.getState()).toMatchObject({ lastError: null, profileError: null, profile: {} });
});
