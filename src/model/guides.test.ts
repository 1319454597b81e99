import { expect, test } from "vitest";
import { mergeGuideSettings, normaliseGuideSettings } from "./guides.ts";

const done = { status: "completed", step: "last" };

test("stored guides keep what can be read", () => {
  const tutorials = {
    me: { home: done, library: { ...done, extra: 1 }, unknown: done },
    empty: { unknown: done },
    " padded": { home: done },
    prototype: { home: done },
  };
  expect(normaliseGuideSettings({ welcomeCompleted: "true", tutorials })).toEqual({
    welcomeCompleted: false,
    tutorials: { me: { home: done }, empty: {} },
  });
  expect(normaliseGuideSettings([])).toEqual({ welcomeCompleted: false, tutorials: {} });
});

test("a patch replaces whole tours and leaves the others", () => {
  const previous = { welcomeCompleted: true, tutorials: { me: { home: done, library: done } } };
  const skipped = { status: "skipped", step: "first" };
  expect(mergeGuideSettings(previous, { tutorials: { me: { home: skipped }, you: {} } })).toEqual({
    welcomeCompleted: true,
    tutorials: { me: { home: skipped, library: done }, you: {} },
  });
});

test.each([
  [{ tutorials: { me: { home: { status: "active", step: "" } } } }, "Expected a nonempty stable identifier"],
  [{ tutorials: { constructor: {} } }, "Reserved account identifier"],
  [{ tutorials: JSON.parse('{"__proto__": {}}') }, "Reserved identifier"],
  [
    { tutorials: Object.fromEntries(Array.from({ length: 257 }, (_, index) => [`account-${index}`, {}])) },
    "Too many accounts in one guide update",
  ],
  [{ tutorials: { me: { unknown: done } } }, "Unrecognized key"],
  [{ unknown: true }, "Unrecognized key"],
])("a faulty patch is refused whole", (patch, message) => {
  expect(() => mergeGuideSettings({}, patch)).toThrow(message);
});
