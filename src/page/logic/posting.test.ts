/*
 * Checks the decisions behind the upload and post buttons, and the warnings that a public or
 * waiting post no longer matches its clip. The fixtures are partial objects cast to the full
 * types, so each holds just the fields its case depends on. Short words such as "noon" and "dawn"
 * stand in for timestamps where the code compares them for equality; real ISO times appear where
 * their order or parsing matters. The freshness rules are not mocked, so a change in them can fail
 * these tests too.
 */
import { expect, test } from "vitest";
import type { ClipPostStatusView, PostedClipView } from "#contract/account/profile.ts";
import type { AccountSection, CloudClipView, CloudView } from "#contract/account/section.ts";
import type { ClipRecord } from "#model/clip.ts";
import { isOutdated, versionsIn } from "#model/exporting/exportFreshness.ts";
import { BUILT_IN_LAYOUTS } from "#model/layouts/builtInLayouts.ts";
import {
  editorPostState,
  isOlderPosted,
  isOlderToBePosted,
  isReadyToPost,
  postButtonModel,
  postingAvailability,
  uploadButtonModel,
} from "./posting.ts";

const on = { sync_enabled: true, blocked_reason: null };

// Each row gives the cloud state, the clip's view, the expected label, and the actions of the
// upload button and of the post button derived from it. Rows without `sync_enabled` are decided by
// the block, or fall through to "consent" because the flag is not true. A transfer is "busy" for
// uploading but "blocked" for posting, while a failed upload still lets the clip be posted.
test.each([
  ["signed out", { blocked_reason: "not_signed_in" }, undefined, "Sign in to upload", "sign-in", "sign-in"],
  ["without consent", { blocked_reason: "consent_required" }, undefined, "Sync", "consent", "consent"],
  [
    "for an account that is being deleted",
    { blocked_reason: "deletion_pending" },
    undefined,
    "Sync",
    "blocked",
    "blocked",
  ],
  ["in transfer", on, { state: "uploading", percent: 41.5 }, "Uploading 42%", "busy", "blocked"],
  ["after a failure", on, { state: "error" }, "Retry upload", "upload", "post"],
])("the buttons, %s", (_, cloud, view, label, action, postAction) => {
  // `signedIn` is true throughout, so the signed-out row is reached through `blocked_reason`
  // alone.
  const upload = uploadButtonModel(cloud as CloudView, view as CloudClipView, true);
  expect(upload).toMatchObject({ label, action });
  expect(postButtonModel(upload, { available: true }, "idle").action).toBe(postAction);
});

test("a post is found by its page's address, unless the service says otherwise", () => {
  // The escaped space must be decoded, and the trailing slash tolerated, before the id taken from
  // the address equals the post's "abc d".
  const cloud = { clip_id: "a", posted: true, public_url: "https://example.com/c/abc%20d/" } as CloudClipView;
  const known = { clipId: "a", cloud, posts: [{ id: "abc d", views: 7 } as PostedClipView] };
  const status = { clip_id: "a", posted: false } as ClipPostStatusView;

  expect(editorPostState(known)).toEqual({ posted: true, publicId: "abc d", views: 7 });
  // A status for another clip is ignored, so the cloud view and the post list still decide.
  expect(editorPostState({ ...known, status: { ...status, clip_id: "b" } }).posted).toBe(true);
  // The status for this very clip overrules both the view and the matching post.
  expect(editorPostState({ ...known, status }).posted).toBe(false);
});

// The columns are the cloud state, the username, whether the trader is seen or heard, and the
// expected availability. The last two rows differ only in the consent to media tracks.
test.each([
  [on, "ada", false, true],
  [on, null, false, false],
  [{ ...on, sync_enabled: false }, "ada", false, false],
  [on, "ada", true, false],
  [{ ...on, consent: { media_tracks_enabled: true } }, "ada", true, true],
])(
  "posting needs cloud sync, an address and a consent to the camera",
  (cloud, username, showsTrader, available) => {
    const section = { cloud, account: { safe_profile: { username } } } as AccountSection;
    expect(postingAvailability(section, showsTrader).available).toBe(available);
  },
);

const [layout] = BUILT_IN_LAYOUTS;
/**
 * Records the layout's own `updatedAt`, so this export counts as current until a row replaces that
 * value.
 */
const inLayout = {
  layoutId: layout!.id,
  completedAt: "noon",
  madeFrom: { layout: layout!.updatedAt, symbol: "ES1!" },
};
const neverEdited = { symbol: "ES1!", status: "ready", lastExport: inLayout } as ClipRecord;
const userEdit = { updatedAt: "dawn", aspect: "1:1", segments: [] as object[] };
const edited = { ...neverEdited, userEdit } as ClipRecord;
// The optional last column replaces the layout's `updatedAt`. With "later" the finished export is
// out of date, yet unedited footage stays ready, because that case is decided before the layouts
// are looked at.
test.each<[string, ClipRecord, Partial<CloudClipView>, boolean, string?]>([
  ["the cloud has its file", neverEdited, { exported_at: "noon" }, true],
  ["its layout was changed since", neverEdited, { exported_at: "noon" }, false, "later"],
  ["the cloud has an earlier file", neverEdited, { exported_at: "dawn" }, false],
  ["it was edited since", edited, { exported_at: "noon" }, false],
  ["the cloud has its footage", neverEdited, { unedited: true }, true, "later"],
  ["the cloud has its footage, and it was edited", edited, { unedited: true }, false],
  ["it is public", neverEdited, { exported_at: "noon", posted: true }, false],
])("whether a synced clip is ready to post when %s", (_, clip, view, ready, updatedAt) => {
  const layouts = [{ ...layout!, ...(updatedAt && { updatedAt }) }];
  expect(isReadyToPost(clip, { state: "synced", ...view } as CloudClipView, layouts)).toBe(ready);
});

test("a post shows an earlier version once the clip is edited, and not because it is exported again", () => {
  const [early, late] = ["2026-01-02T10:00:00.000Z", "2026-01-03T10:00:00.000Z"];
  // The posted video is from `early` and the clip's last export from `late`, so the post has to be
  // judged by this origin and not by the newer export.
  const posted_origin = { completedAt: early, encodeSeconds: 1, layoutId: null, madeFrom: { edit: early } };
  const view = { posted: true, posted_video: early, posted_origin } as CloudClipView;
  const [layout] = BUILT_IN_LAYOUTS;
  const clip = (edit: string, status: string) =>
    ({
      status,
      userEdit: { updatedAt: edit, segments: [], overlays: [] },
      lastExport: { completedAt: late, layoutId: layout!.id, madeFrom: { edit, layout: layout!.updatedAt } },
    }) as unknown as ClipRecord;
  const isOlder = (edit: string, status: string) =>
    isOlderPosted(
      clip(edit, status),
      view,
      (video) => isOutdated(video, clip(edit, status), BUILT_IN_LAYOUTS),
      "me",
    );
  // The same edit is not older, whether the clip is ready or rendering; only the edit from `late`
  // makes the post an earlier version.
  expect([isOlder(early, "ready"), isOlder(early, "rendering"), isOlder(late, "ready")]).toEqual([
    false,
    false,
    true,
  ]);
});

// The two booleans are the answers for the unchanged clip and for the changed one. "dawn" matches
// no known export and comes without an origin, so it counts as older even for the unchanged clip.
test.each<[string, Partial<CloudClipView>, boolean, boolean]>([
  ["is still being made", {}, false, true],
  ["is made", { video_to_be_posted: "noon" }, false, true],
  ["is the footage", { video_to_be_posted: "raw" }, false, true],
  ["has been replaced by a newer export", { video_to_be_posted: "dawn" }, true, true],
])("a post whose video %s is told to be an earlier version once the clip is changed", (_, view, ...told) => {
  const waiting = { to_be_posted: true, updated_at: "2026-03-02T15:00:00Z", ...view } as CloudClipView;
  // One hour after the post was requested. While no video is named yet, the two times are parsed
  // and compared, so "dawn" would not do here.
  const later = { ...userEdit, updatedAt: "2026-03-02T16:00:00Z" };
  const clips = [neverEdited, { ...neverEdited, userEdit: later } as ClipRecord];
  expect(clips.map((clip) => isOlderToBePosted(clip, waiting, BUILT_IN_LAYOUTS))).toEqual(told);
  expect(isOlderToBePosted(clips[1]!, { ...waiting, to_be_posted: false }, BUILT_IN_LAYOUTS)).toBe(false);
});

test("what another computer has posted is older once it shows another edit, whatever the clocks say", () => {
  const [early, late] = ["2026-01-02T10:00:00.000Z", "2026-01-02T10:04:00.000Z"];
  // Text and time vary separately, to show that the content of the edit decides and not its date.
  const shownAs = (text: string, updatedAt: string) => {
    const overlay = { id: "a", text, startSeconds: 0, endSeconds: 9, position: "top" };
    return { ...neverEdited, userEdit: { ...userEdit, overlays: [overlay], updatedAt } } as ClipRecord;
  };
  const posted = {
    ...{ completedAt: late, encodeSeconds: 1, layoutId: null, settings: {} },
    madeFrom: versionsIn(shownAs("one", late), undefined),
  };
  // Leaving out `isPublic` passes `undefined`, which brings in the default taken from `view`.
  const isOlder = (clip: ClipRecord, isPublic?: boolean, view?: CloudClipView) =>
    isOlderPosted(clip, view, (video) => isOutdated(video, clip, BUILT_IN_LAYOUTS), "me", isPublic);
  const cloudProject = { accountId: "me", localEditsPending: false, posted };
  const clips = [shownAs("one", late), shownAs("two", early), shownAs("one", early)];
  // Names a different video than the receipt's `completedAt`, so the receipt is used, just as when
  // there is no view.
  const before = { posted_video: early } as CloudClipView;
  for (const view of [undefined, before])
    expect(clips.map((clip) => isOlder({ ...clip, cloudProject } as ClipRecord, true, view))).toEqual([
      false,
      true,
      false,
    ]);
  // The text differs, but nothing says the clip is public, so there is no post to be older.
  expect(isOlder({ ...clips[1]!, cloudProject } as ClipRecord)).toBe(false);
  // The recording itself is public.
  expect([neverEdited, clips[0]!].map((clip) => isOlder(clip, true))).toEqual([false, true]);
});
