import { expect, test } from "vitest";
import { type ProfileDraft, typedAddress, validateDraft } from "./draft.ts";
import { clipDurationLabel, formatCount, postedPnlText } from "./labels.ts";

const draft: ProfileDraft = { displayName: " Ann ", bio: "", accent: " ABC", links: [], socials: {} };
const link = { title: "Blog", url: "https://example.com" };

test("a valid draft is sent trimmed, with bare handles and without empty rows", () => {
  const socials = {
    tiktok: "https://www.tiktok.com/@ann/?lang=en",
    x: "@@ann",
    twitch: "https://twitch.tv",
    youtube: "https://youtube.com/@ann/videos",
    instagram: "https://instagram.com/ann/reels/",
    linkedin: "https://www.linkedin.com/company/ann-trades/posts",
    discord: "https://discord.com/invite/ann",
    threads: "https://www.threads.net/@ann/replies",
    snapchat: "https://www.snapchat.com/add/people",
  };
  const typed = { ...draft, links: [{ title: " ", url: "" }, link], socials };
  expect(validateDraft(typed, typed).patch).toEqual({
    display_name: "Ann",
    bio: "",
    theme: { accent: "#aabbcc" },
    links: [link],
    socials: {
      tiktok: "ann",
      x: "ann",
      youtube: "ann",
      instagram: "ann",
      linkedin: "ann-trades",
      discord: "ann",
      threads: "ann",
      snapchat: "people",
    },
  });
});

test.each<[Partial<ProfileDraft>, object]>([
  [{ displayName: "  " }, { displayName: "Your profile needs a name." }],
  [{ displayName: "a".repeat(41) }, { displayName: "Keep the name to 40 characters." }],
  [{ accent: "#ff453a80" }, { accent: "Use a colour like #ff453a." }],
  [{ links: [link, { ...link, url: "HTTPS://a" }] }, { links: { 1: "Links have to start with https://." } }],
  [{ links: [{ title: "", url: "https://" }] }, { links: { 0: "Give the link a title." } }],
  [{ links: Array(5).fill(link) }, { links: { 3: "A profile shows 3 links." } }],
  [
    { socials: { x: "x.com/ann" } },
    { socials: { x: "Letters, numbers, dots, dashes and underscores only." } },
  ],
])("%j is not sent", (typed, errors) => {
  expect(validateDraft({ ...draft, ...typed }, typed)).toEqual({ errors });
});

test.each<[Partial<ProfileDraft>, object]>([
  [{}, {}],
  [{ accent: "#ABC" }, { theme: { accent: "#aabbcc" } }],
  [{ bio: "" }, { bio: "" }],
])("only what was typed is sent: %j", (typed, patch) => {
  expect(validateDraft({ ...draft, ...typed }, typed)).toEqual({ errors: {}, patch });
});

test.each([
  ["https://https://example.com/?next=https://a.b", "https://example.com/?next=https://a.b"],
  ["https://http://example.com", "http://example.com"],
  ["https://example.com/https://a.b", "https://example.com/https://a.b"],
  ["https://", "https://"],
])("an address typed as %s is %s", (text, address) => {
  expect(typedAddress(text)).toBe(address);
});

test("counts and lengths round at their edges", () => {
  const counts = [9999, 10_049, 12_345, 999_949, 999_950, -1, Number.NaN].map(formatCount);
  expect(counts).toEqual(["9,999", "10k", "12.3k", "999.9k", "1m", "0", "0"]);
  expect([59_499, 59_500, 3_599_500, -1].map(clipDurationLabel)).toEqual([
    "0:59",
    "1:00",
    "1:00:00",
    undefined,
  ]);
});

test.each([
  [125.5, "currency", "USD", "+$125.50"],
  [-40, "currency", "EUR", "-€40.00"],
  [125.5, "currency", "USDT", "+125.50"],
  [0, "ticks", null, "0 ticks"],
  [5e-7, "points", null, "+0.0000005 pts"],
  [null, "points", null, "P&L unknown"],
] as const)("a result of %s %s %s", (amount, unit, currency, text) => {
  expect(postedPnlText({ amount, unit, currency })).toBe(text);
});
