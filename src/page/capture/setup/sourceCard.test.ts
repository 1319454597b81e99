/*
 * Checks the wording and tone that `sourceCard` derives from a saved source, a live source, the
 * access state and the state of the source list. Each row overrides a few fields of one neutral
 * input.
 */
import { expect, test } from "vitest";
import { createDesktopStub } from "../../testing/desktopStub.ts";
import { type SourceCardInput, sourceCard } from "./sourceCard.ts";

const { boot, sources } = createDesktopStub();
/**
 * The saved source is the same stub entry that the rows use as `live`, so the stub has to list at
 * least two sources.
 */
const saved = { ...boot, settings: { ...boot.settings, selectedSource: sources[1]! } };
const input: SourceCardInput = {
  boot,
  live: undefined,
  access: "ready",
  sourcesLoaded: false,
  sourcesLoading: false,
  sourcesError: undefined,
};

test.each<[string, Partial<SourceCardInput>, string, string]>([
  ["nothing chosen yet", {}, "No capture source selected", "empty"],
  ["a saved source before the list", { boot: saved }, "Saved source is being checked", "empty"],
  ["a saved source that is gone", { boot: saved, sourcesLoaded: true }, "no longer available: ES1!", "stale"],
  ["a live source", { boot: saved, live: sources[1]! }, "Available now", "available"],
  ["a grant that waits", { live: sources[1]!, access: "restart-pending" }, "quit and reopen", "metadata"],
  ["a failed listing", { sourcesError: "Gone." }, "Source status unavailable", "empty"],
])("%s", (_, known, description, tone) => {
  // Later keys win in the spread, so a row's `boot` replaces the neutral one whole.
  const card = sourceCard({ ...input, ...known });
  expect(card.description).toContain(description);
  expect(card.tone).toBe(tone);
});
