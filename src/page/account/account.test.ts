import { expect, test } from "vitest";
import type { AccountErrorRecord, AccountSection, CloudClipView } from "#contract/account/section.ts";
import { cloudChip } from "../logic/cloudStateTexts.ts";
import { appGate } from "./appGate.ts";
import { accountBanners } from "./banners.ts";

const section = (account: Partial<AccountSection["account"]>, cloud = {}) =>
  ({
    account: { status: "signed_out", safe_profile: null, reason: null, ...account },
    session: { state: "none" },
    cloud: { sync_enabled: false, blocked_reason: null, ...cloud },
    last_error: null,
  }) as AccountSection;
const state = {
  hydrated: true,
  section: null,
  unavailableReason: null,
  everSignedIn: false,
  localOnly: false,
  lastError: null,
};
const error = { code: "internal", message: "It failed.", request_id: "r1" } as AccountErrorRecord;
const locked = "This account is locked.";

test.each([
  ["nothing known yet", { hydrated: false, section: section({ status: "active" }) }, { kind: "loading" }],
  ["an active account", { section: section({ status: "active" }) }, { kind: "workspace" }],
  ["a choice to go on without one", { localOnly: true }, { kind: "workspace" }],
  [
    "an account service that did not start",
    { unavailableReason: "Why.", lastError: error },
    { kind: "auth", reason: "unavailable", message: "Why.", requestId: "r1" },
  ],
  ["a locked account", { section: section({ reason: locked }) }, { reason: "invalidated", message: locked }],
  ["someone who signed out", { section: section({}), everSignedIn: true }, { reason: "signed_out" }],
  ["someone new", { section: section({}) }, { reason: "never_signed_in" }],
])("%s", (_, known, screen) => {
  expect(appGate({ ...state, ...known })).toMatchObject(screen);
});

test("the banner about what affects the most comes first", () => {
  const banners = accountBanners({
    section: section({}, { sync_enabled: true, sync_summary: { paused: 2 } }),
    unavailableReason: "Try later.",
    online: false,
    lastError: error,
    consentDeclined: false,
  });
  expect(banners.map(({ id }) => id)).toEqual([
    "internet_unavailable",
    "api_unavailable",
    "upload_paused",
    "error_internal",
  ]);
  expect(banners[2]?.whatIsBlocked).toBe("2 clip(s) are waiting to upload.");
});

test.each([
  [false, ["consent_needed"]],
  [true, []],
])(
  "a consent that another computer has ended is asked for anew, until it is put off: %s",
  (consentDeclined, ids) => {
    const known = { unavailableReason: null, online: true, lastError: null };
    const banners = accountBanners({ ...known, section: section({}, { asks_anew: true }), consentDeclined });
    expect(banners.map(({ id }) => id)).toEqual(ids);
  },
);

test.each([
  [{ state: "uploading", percent: 99.6 }, "Uploading · 100%"],
  [{ state: "blocked", blocked_reason: "consent_required" }, "Not uploaded — cloud sync is off"],
  [{ state: "synced", posted: true }, "Posted"],
  [{ state: "synced", posted: true, to_be_taken_down: true }, "Waiting to be taken down"],
  [{ state: "from a newer service" }, undefined],
])("the cloud chip of %j", (view, label) => {
  expect(cloudChip(view as CloudClipView)?.label).toBe(label);
});

test("the chip of a public clip copies its link, unless it tells of a failed deletion", () => {
  const view = { state: "error", posted: true, public_url: "https://velmora.test/c/1" } as CloudClipView;
  expect(cloudChip(view)).toMatchObject({ label: "Posted", link: view.public_url });
  expect(cloudChip({ ...view, deleting: true })?.link).toBeUndefined();
});
