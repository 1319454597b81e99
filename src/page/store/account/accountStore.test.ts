import { beforeEach, expect, test, vi } from "vitest";
import type { PostedClipView, ProfileView } from "#contract/account/profile.ts";
import type { AccountResult } from "#contract/account/results.ts";
import type { AccountErrorRecord, AccountSection, CloudClipView } from "#contract/account/section.ts";
import { eventually } from "#core/common/testing/eventually.ts";
import { useAccountStore } from "./accountStore.ts";

const state = () => useAccountStore.getState();
const sectionOf = (id: string | null, syncing = true) =>
  ({
    account: { status: id ? "active" : "signed_out", safe_profile: { id: id ?? "ann" } },
    cloud: { sync_enabled: syncing && id !== null, consent: null },
    last_error: null,
  }) as AccountSection;
const become = (id: string | null) => state().applyEvent({ type: "account-state", payload: sectionOf(id) });
const refused = (account: AccountSection): AccountResult => ({
  type: "error",
  error: { code: "internal", message: "It failed." } as AccountErrorRecord,
  account,
});
const profileNamed = (display_name: string): AccountResult => ({
  type: "profile",
  profile: { display_name, posted_count: 0 } as ProfileView,
});
const cloud = (clip_id: string, state: string) => ({ clip_id, state }) as CloudClipView;
const post = { id: "p1" } as PostedClipView;

/** One for each command sent so far: the test answers them in the order it likes. */
let answer: ((result: AccountResult) => void)[];

beforeEach(() => {
  answer = [];
  vi.stubGlobal("window", { velmoraAccount: { command: () => new Promise((done) => answer.push(done)) } });
  useAccountStore.setState({ ...useAccountStore.getInitialState(), epoch: state().epoch }, true);
  become("ann");
});

test("nothing of one account shows to the next, not even what arrives late", async () => {
  useAccountStore.setState({ postedClips: [post], cloudClips: { a: cloud("a", "synced") } });
  const late = [state().loadProfile(), state().refreshCloudList(), state().postClip("a")];
  become("bob");
  const own = state().loadPostedClips();

  answer[0]!(profileNamed("Ann"));
  answer[1]!({ type: "cloud-list", clips: [cloud("a", "synced")] });
  answer[2]!({ type: "posted-clip", clip: post, cloud: cloud("a", "synced") });
  answer[3]!(refused(sectionOf("bob")));
  await Promise.all([...late, own]);

  expect(state()).toMatchObject({ profile: null, postedClips: [], posting: [] });
  expect(state().cloudClips).toEqual({});
  expect(state().profileError).toBe("It failed.");
});

test("an error's answer does not count as a first sign-in", async () => {
  useAccountStore.setState({ everSignedIn: false });
  for (const [index, result] of [
    refused(sectionOf("ann")),
    { type: "state", account: sectionOf("ann") } as const,
  ].entries()) {
    const sent = state().send({ type: "account.get-state" });
    answer[index]!(result);
    await sent;
    expect(state().everSignedIn).toBe(index === 1);
  }
});

test("reads of the profile are joined, and one that a save overtook does not undo it", async () => {
  const read = state().loadProfile();
  expect(state().loadProfile()).toBe(read);
  const saved = state().saveProfile({ display_name: "New" });
  expect(await state().clearAvatar()).toEqual({
    ok: false,
    message: "Velmora is already saving your profile.",
  });

  answer[1]!(profileNamed("New"));
  await saved;
  answer[0]!(profileNamed("Old"));
  await read;
  expect(state().profile?.display_name).toBe("New");
});

test("a username that was chosen on the web site is shown once it is known", async () => {
  const section = sectionOf("ann");
  Object.assign(section.account.safe_profile!, { username: "ann" });
  state().applyEvent({ type: "account-state", payload: section });
  answer[0]!(profileNamed("Ann"));
  await eventually(() => expect(state().profile?.display_name).toBe("Ann"));
});

test("a list of posts that a post overtook does not undo it", async () => {
  const listed = state().loadPostedClips();
  const posted = state().postClip("a");
  answer[1]!({ type: "posted-clip", clip: post, cloud: cloud("a", "synced") });
  await posted;
  answer[0]!({ type: "profile-clips", clips: [], next_cursor: null });
  await listed;
  expect(state().postedClips).toEqual([post]);
});

/** Has the service answer lists of these posts, two at a time. */
function serve(posts: { public: string[] }, refusesTakeDowns = false) {
  const command = async ({ type, cursor, clip_id }: Record<string, string>) => {
    if (type === "account.profile.unpost")
      return refusesTakeDowns
        ? refused(sectionOf("ann"))
        : { type: "unposted-clip", clip_id, cloud: cloud("local", "synced") };
    if (type !== "account.profile.clips") return profileNamed("Ann");
    const from = Number(cursor ?? 0);
    const clips = posts.public.slice(from, from + 2).map((id) => ({ ...post, id }));
    return {
      type: "profile-clips",
      clips,
      next_cursor: from + 2 < posts.public.length ? `${from + 2}` : null,
    };
  };
  vi.stubGlobal("window", { velmoraAccount: { command } });
}
const listedPosts = () =>
  state()
    .postedClips.map(({ id }) => id)
    .join("");

test("older posts are read on demand, and the newest again bring just as many of what is still public", async () => {
  const posts = { public: [..."fedcba"] };
  serve(posts);
  await state().loadPostedClips();
  expect([listedPosts(), state().morePostedClips]).toEqual(["fe", "2"]);
  await state().loadPostedClips("older");
  expect(listedPosts()).toBe("fedc");
  for (const [now, listed] of [
    ["cfedba", "cfed"],
    ["cfdba", "cfdb"],
    ["f", "f"],
  ] as const) {
    posts.public = [...now];
    await state().loadPostedClips();
    expect(listedPosts()).toBe(listed);
  }
});

test.each([
  ["", false],
  [", also where that was refused", true],
])("a clip that was posted while others were taken down is listed, too%s", async (_, isRefused) => {
  const posts = { public: ["a"] };
  serve(posts, isRefused);
  await state().loadPostedClips();
  const takenDown = state().unpostClip("a");
  posts.public = ["b"];
  for (const posted of [false, true])
    state().applyEvent({ type: "cloud-clip", payload: { ...cloud("b", "synced"), posted } });
  await takenDown;
  await eventually(() => expect(listedPosts()).toBe("b"));
});

test("a post that succeeds does not take away why the list of posts failed meanwhile", async () => {
  const posted = state().postClip("a");
  const listed = state().loadPostedClips();
  answer[1]!(refused(sectionOf("ann")));
  await listed;
  answer[0]!({ type: "posted-clip", clip: post, cloud: cloud("a", "synced") });
  await posted;
  expect(state().profileError).toBe("It failed.");
});

test("each of several take-downs in a row is sent at once", async () => {
  const posts = ["p1", "p2", "p3"].map((id) => ({ ...post, id }));
  useAccountStore.setState({ postedClips: posts });
  const takenDown = posts.map(({ id }) => state().unpostClip(id));
  expect([answer.length, state().unposting]).toEqual([3, ["p1", "p2", "p3"]]);
  for (const [index, { id }] of posts.entries())
    answer[index]!({ type: "unposted-clip", clip_id: id, cloud: cloud(id, "synced") });
  await Promise.all(takenDown);
  expect(state()).toMatchObject({ postedClips: [], unposting: [] });
});

test("a post whose take-down had to wait leaves the page once it is done", async () => {
  const tell = (fields: Partial<CloudClipView>) =>
    state().applyEvent({ type: "cloud-clip", payload: { ...cloud("a", "synced"), ...fields } });
  useAccountStore.setState({ postedClips: [post] });
  const takenDown = state().unpostClip("p1");
  tell({ posted: true, to_be_taken_down: true });
  answer[0]!(refused(sectionOf("ann")));
  await takenDown;
  expect(state().postedClips).toEqual([post]);

  tell({ posted: false });
  answer[1]!(profileNamed("Ann"));
  answer[2]!({ type: "profile-clips", clips: [], next_cursor: null });
  await eventually(() => expect(state()).toMatchObject({ postedClips: [], profile: { posted_count: 0 } }));
});

test.each<[string, AccountResult, object]>([
  ["turns sync on", { type: "state", account: sectionOf("ann") }, { uploadPrompt: { clipId: "a" } }],
  ["leaves sync off", { type: "state", account: sectionOf("ann", false) }, { uploadPrompt: null }],
  [
    "is refused",
    refused(sectionOf("ann", false)),
    { uploadPrompt: null, consentOutcome: { clipId: "a", message: "It failed." } },
  ],
])("a consent for a clip that %s", async (_, result, after) => {
  state().openCloudConsent({ clipId: "a" });
  const enabled = state().enableCloudSync({ autoUpload: true, mediaTracks: false, uploadExisting: false });
  answer[0]!(result);
  await enabled;
  expect(state()).toMatchObject({ consentPrompt: null, consentSubmitting: false, ...after });
});

test("what asked for the consent goes on with it, and is not taken for an upload", async () => {
  const goOn = vi.fn();
  state().openCloudConsent({ clipId: "a", goOn });
  const enabled = state().enableCloudSync({ autoUpload: true, mediaTracks: false, uploadExisting: false });
  expect(goOn).not.toHaveBeenCalled();
  answer[0]!({ type: "state", account: sectionOf("ann") });
  await enabled;
  expect([goOn.mock.calls.length, state().uploadPrompt]).toEqual([1, null]);
});

test("the end of a cancelled code does not end the password sign-in begun since", async () => {
  become(null);
  const polled = state().pollSignIn();
  void state().signInWithPassword("ann@example.com", "secret");
  answer[0]!({ type: "sign-in-poll", status: "cancelled", account: sectionOf(null) });
  await polled;
  expect(state().signIn.phase).toBe("submitting");
});

test("a refusal is shown until a later command succeeds, and while support is opened", async () => {
  const failed = state().send({ type: "account.profile.clips" });
  answer[0]!(refused(sectionOf("ann")));
  await failed;
  const opened = state().send({ type: "account.open", target: "support" });
  answer[1]!({ type: "opened", target: "support", host: "example.com" });
  await opened;
  expect(state().lastError?.message).toBe("It failed.");

  const later = state().loadProfile();
  answer[2]!(profileNamed("Ann"));
  await later;
  expect(state().lastError).toBeNull();
});

test("the answer to a staff command reaches whoever sent it, also when the sign-in has ended meanwhile", async () => {
  const sent = state().send({ type: "developer.overview" });
  become(null);
  answer[0]!(refused(sectionOf(null)));
  expect(await sent).toMatchObject({ type: "error" });
});

test("what the cloud holds is shown to its own account alone", () => {
  useAccountStore.setState({ cloudClips: { a: cloud("a", "synced") }, postedClips: [post] });
  become(null);
  expect(state()).toMatchObject({ cloudClips: {}, postedClips: [] });
});

test("a bootstrap does not undo what was pushed while it was on its way", () => {
  state().adoptBootstrap({ status: "unavailable", version: 1, reason: "Still starting." });
  expect(state()).toMatchObject({ section: sectionOf("ann"), unavailable: null });
});

test("an account service that never started does not read as a sign-out after a retry", async () => {
  useAccountStore.setState({ section: null });
  state().adoptBootstrap({ status: "unavailable", version: 1, reason: "It did not start." });
  const retried = state().retryAccount();
  answer[0]!(refused(sectionOf(null)));
  await retried;
  expect(state()).toMatchObject({
    section: null,
    unavailable: "It did not start.",
    lastError: { code: "internal" },
  });
});

test("going on without an account calls off a sign-in that has just begun, and shows no error of it", async () => {
  become(null);
  const started = state().startSignIn();
  state().chooseLocalOnly();
  answer[0]!(refused(sectionOf(null)));
  await started;
  expect(answer).toHaveLength(2);
  expect(state()).toMatchObject({ localOnly: true, lastError: null });
});
