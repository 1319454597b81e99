/*
 * Replays sequences of Chromium events into `Frames` and checks which address it settles on.
 * `askTree` stands in for the question to Chromium and always answers `PAGE`, so a result of
 * `PAGE` or `BLANK` shows whether that answer was used.
 */
import { expect, test } from "vitest";
import { Frames } from "./frames.ts";

const BLANK = "http://127.0.0.1:42273/velmora-blank/1-window";
const PAGE = "http://127.0.0.1/index.html";

const cleared = { method: "Runtime.executionContextsCleared", params: {} };
const created = (id: number) => ({
  method: "Runtime.executionContextCreated",
  params: { context: { id, auxData: { frameId: "main" } } },
});
const navigated = (url: string) => ({
  method: "Page.frameNavigated",
  params: { frame: { id: "main", url } },
});

const askTree = async () => ({ frameTree: { frame: { id: "main", url: PAGE } } });
/**
 * Runs after the pending promise callbacks, by which time `Frames` has handled the answer from
 * `askTree`.
 */
const answered = () => new Promise(setImmediate);

/** The events of Chromium 150 on a busy machine, when the blank document arrived while the page was loading. */
test.each([
  ["either navigation", [created(1), cleared, created(2), cleared, created(1)]],
  ["the page's navigation", [created(1), cleared, navigated(BLANK), cleared, created(1)]],
])("the page's address is known although Chromium did not report %s", async (_, events) => {
  const frames = new Frames(askTree);
  // Neither address under test, so the expectations hold only if a later step replaces it.
  frames.navigated({ id: "main", url: ":" });
  for (const event of events) frames.follow(event);
  await answered();
  expect(frames.sender(1)).toEqual({ url: PAGE, topLevel: true });
  expect(frames.url).toBe(PAGE);
});

// Context 1 triggers the question, but the navigation to `BLANK` is reported before the answer is
// handled, so the late `PAGE` must not overwrite it.
test("an answer about the page's address is ignored once the page has gone elsewhere", async () => {
  const frames = new Frames(askTree);
  for (const event of [cleared, created(1), cleared, navigated(BLANK), created(2)]) frames.follow(event);
  await answered();
  expect(frames.sender(2)).toEqual({ url: BLANK, topLevel: true });
});
