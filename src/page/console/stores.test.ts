/*
 * Tests the console's stores together with the account store, whose send is replaced by one that
 * only queues commands. Each test answers the queued commands by their index, in the order it
 * likes, and so plays late, lost and overtaken answers. The stores are shared by the whole module,
 * so they are reset before each test.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import type { AccountCommand } from "#contract/account/commands.ts";
import type { AccountResult } from "#contract/account/results.ts";
import type { AccountSection } from "#contract/account/section.ts";
import type { DeveloperLiveEvent } from "#contract/account/staff.ts";
import { useAccountStore } from "../store/index.ts";
import { useDeveloperStore } from "./developerStore.ts";
import { useDoubts } from "./doubts.tsx";
import { sendMessage, useComposerStore } from "./email/composerStore.ts";
import { eventsPerMinute, filterLiveEvents } from "./live/frames.ts";
import { useLiveStore } from "./live/liveStore.ts";

const READ = { type: "developer.accounts.get", account_id: "a" } as const;

/** The commands that wait for the core, in the order they were sent. */
let asked: { command: AccountCommand; answer: (result: AccountResult | null) => void }[];

const store = useDeveloperStore.getState;
const live = useLiveStore.getState;

/**
 * Session state and staff flag are set apart from each other, so that a test can pair a cached
 * flag with a session that has ended.
 */
function become(state: string, developer: unknown = true) {
  useAccountStore.setState({
    section: { session: { state }, account: { safe_profile: { developer } } } as AccountSection,
  });
}

/**
 * A payload of null plays an answer that never came. The timer runs only after the promise
 * callbacks already queued, so the stores have taken in the answer when this returns.
 */
async function answer(index: number, payload: Record<string, unknown> | null) {
  asked[index]!.answer(payload && { type: "developer-data", payload });
  await new Promise((done) => setTimeout(done));
}

const frame = (facts: Partial<DeveloperLiveEvent> = {}): DeveloperLiveEvent => ({
  type: "event",
  id: "1",
  stream: "activity",
  kind: "trade_started",
  at: "",
  account_id: null,
  summary: "",
  data: {},
  ...facts,
});
/**
 * Hands a frame straight to the store, as if it had just come in; no subscription is needed for
 * the call itself.
 */
const push = (facts?: Partial<DeveloperLiveEvent>) =>
  live().applyEvent({ type: "developer-live", payload: frame(facts) });

beforeEach(() => {
  asked = [];
  useDeveloperStore.setState(useDeveloperStore.getInitialState());
  // The second argument replaces the state instead of merging into it; merging an empty object
  // would keep the doubts of the test before.
  useDoubts.setState({}, true);
  useAccountStore.setState({
    section: null,
    // The promise stays open until a test calls the answer queued with it.
    send: (command) => new Promise((answer) => asked.push({ command, answer })),
  });
  become("active");
});

describe("panels", () => {
  test("a further page joins the rows held; a failed one leaves them and their cursor", async () => {
    void store().load("list", READ);
    await answer(0, { rows: [1], next_cursor: "b" });
    void store().loadMore("list", READ);
    await answer(1, { rows: [2], next_cursor: "c" });
    void store().loadMore("list", READ);
    // The third read fails: rows 1 and 2 and the cursor "c" must stay, so that the same page can
    // be asked for again.
    await answer(2, null);
    expect(store().panels.list).toMatchObject({
      data: { rows: [1, 2], next_cursor: "c" },
      loading: false,
      error: "Velmora could not reach the account service.",
    });
  });

  test("an older read, answered last, does not have the last word", async () => {
    void store().load("detail", READ);
    void store().load("detail", READ);
    // The second read is answered first. The first one's answer then comes last and must be
    // dropped.
    await answer(1, { index: 1 });
    await answer(0, { index: 0 });
    expect(store().panels.detail).toMatchObject({ data: { index: 1 }, loading: false });
  });

  test("a late answer neither brings back a cleared panel nor replaces what the drawer shows", async () => {
    void store().load("detail", READ);
    void store().inspect("First", READ);
    // Both reads are still open here: the panel of the first is cleared, and the selection of the
    // second gives way to another.
    store().clearPanel("detail");
    store().select({ title: "Second", record: 2 });
    await answer(0, {});
    await answer(1, {});
    expect([store().panels, store().selection?.title]).toEqual([{}, "Second"]);
  });

  test("a form keeps false and 0, and drops what is empty", () => {
    const empty = { symbol: "", direction: [], search: undefined };
    store().setForm("clips", { range: "7d", has_export: false, min_views: 0, ...empty });
    // The strict comparison also fails on keys that hold undefined, so the empty fields must be
    // gone from the form altogether.
    expect(store().forms.clips).toStrictEqual({ range: "7d", has_export: false, min_views: 0 });
  });
});

// Each row gives the session state and the flag. Staff tools need an active session and a flag
// that is exactly true: the text "true" does not pass.
test.each([
  ["has signed out, its flag still cached", "none", true],
  ["is signing in anew", "pending", true],
  ["has lost its flag", "active", false],
  ["has a flag that only reads true", "active", "true"],
])("nothing is sent for an account that %s", async (_, state, flag) => {
  become(state, flag);
  expect(await store().load("list", READ)).toMatchObject({
    ok: false,
    message: "Developer tools are not enabled on this account.",
  });
  // The refusal must come before anything is queued, not as an answer from the service.
  expect(asked).toEqual([]);
});

describe("a mail that is being written", () => {
  const composer = useComposerStore.getState;

  beforeEach(() => useComposerStore.setState({ recipients: { typed: "@trader" } }));

  test("is there after a restart until it has gone out, without its recipients, and with the doubt whether it has", async () => {
    const stored = new Map<string, string>();
    const localStorage = {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => stored.set(key, value),
      removeItem: (key: string) => stored.delete(key),
    };
    vi.stubGlobal("window", { localStorage });
    // Emptying the module cache makes the imports build new stores, which can know only what was
    // written to storage. The doubts are imported after the same reset, so they are the instance
    // that the new composer uses. It gives the subject, the typed recipients and the noted doubt.
    const afterRestart = async () => {
      vi.resetModules();
      const restarted = (await import("./email/composerStore.ts")).useComposerStore.getState();
      const { useDoubts } = await import("./doubts.tsx");
      return [restarted.draft.subject, restarted.recipients.typed, useDoubts.getState().mails?.what];
    };
    useComposerStore.setState({
      draft: { ...composer().draft, subject: "News" },
      recipients: { typed: "ada@example.com" },
    });
    expect([...stored.values()].join()).not.toContain("ada@example.com");
    expect(await afterRestart()).toEqual(["News", "", undefined]);
    // Two commands go out in turn: the first is answered with no rows, and the second is still
    // open when the restart is played.
    void send(false);
    await answer(0, { rows: [] });
    useComposerStore.setState({ audit: { reason: "why, in other words", ticketId: "" } });
    expect(await afterRestart(), "it was quit while the message went out").toEqual(["News", "", "News"]);
    // The answer is lost, so the doubt must outlast the send.
    await answer(1, null);
    const { draft, recipients } = composer();
    // Once the draft is noted as sent, a restart begins with an empty subject, yet the doubt is
    // kept.
    useComposerStore.setState({ sent: { draft, recipients, answer: { test_only: false } } });
    expect(await afterRestart()).toEqual(["", "", "News"]);
  });

  // The test above may use this although it is defined later, because test bodies run only after
  // the whole describe body has.
  const send = (test_only: boolean) =>
    sendMessage({
      type: "developer.email.send",
      document: { subject: "News", essential: false, sections: [] },
      recipients: ["@trader"],
      test_only,
      reason: "why",
    });

  // Each row gives the second command's payload, the sent note expected and the doubt expected. A
  // real answer settles the doubt; a lost one leaves it under the subject.
  test.each([
    ["an answer", { id: "bc" }, { answer: { id: "bc" } }, undefined],
    ["a lost answer", null, undefined, "News"],
  ])("%s is noted though the sign-in has ended meanwhile", async (_, payload, sent, doubt) => {
    void send(false);
    await answer(0, { rows: [] });
    // The sign-in ends between the two answers, when the command is already on its way.
    become("none");
    await answer(1, payload);
    // For the lost answer nothing is spread in, so only isSending is checked.
    expect(composer()).toMatchObject({ isSending: false, ...(sent && { sent }) });
    expect(useDoubts.getState().mails?.what).toBe(doubt);
  });
});

describe("the live feed", () => {
  test("the end of one tab's feed, answered late, does not close the other's", async () => {
    void live().unsubscribeLive();
    void live().subscribeLive(["audit"]);
    // The subscription, sent second, is answered first; the "closed" that follows belongs to the
    // feed that was left.
    await answer(1, { state: "open" });
    await answer(0, { state: "closed" });
    // The feed is now subscribed to audit alone, so an activity frame must not be kept.
    push({ stream: "activity" });
    expect(live()).toMatchObject({ state: "open", events: [] });
  });

  test("the rate counts the last minute and passes over unreadable times", () => {
    // An invalid date gives null from toJSON, which becomes the unreadable "?". Of the five ages,
    // 0, 10 and 59 seconds fall within the minute.
    const events = [0, 10, Number.NaN, 59, 120].map((age) =>
      frame({ at: new Date(1e12 - age * 1000).toJSON() ?? "?" }),
    );
    expect(eventsPerMinute(events, 1e12)).toBe(3);
  });

  // Blank text filters nothing. Other text is trimmed and matched in any case against summary,
  // account id and kind: " ADA " finds the first two frames.
  test.each([
    ["all", "  ", 3],
    ["all", " ADA ", 2],
    ["errors", "ada", 1],
    ["all", "timeout", 1],
    ["audit", "", 0],
  ] as const)("stream %s and text '%s' leave %i frames", (stream, text, count) => {
    const events = [
      frame({ summary: "Ada closed" }),
      frame({ stream: "errors", account_id: "acct_ada" }),
      frame({ kind: "timeout" }),
    ];
    expect(filterLiveEvents(events, { stream, text })).toHaveLength(count);
  });
});
