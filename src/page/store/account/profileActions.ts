import type { AccountCommand } from "#contract/account/commands.ts";
import type { PostedClipView } from "#contract/account/profile.ts";
import type { AccountResult } from "#contract/account/results.ts";
import {
  type AccountActions,
  activeAccountId,
  type Outcome,
  outcomeOf,
  refusalOf,
  withCloudClip,
} from "./state.ts";

const UNREACHABLE = "Velmora could not reach the account service.";

export const profileActions: AccountActions<
  | "loadProfile"
  | "saveProfile"
  | "setAvatar"
  | "clearAvatar"
  | "loadPostedClips"
  | "followPosts"
  | "postClip"
  | "callOffPost"
  | "unpostClip"
  | "openProfilePage"
  | "openPostedClip"
> = (set, get) => {
  /** The request for the profile that is under way. Every change and post forgets it, as its answer may be older. */
  let reading: { epoch: number; done: Promise<void> } | undefined;

  /** How many posts were made or taken down here. A list that was asked for before may lack one. */
  let changes = 0;
  /** Others were meanwhile, so the posts are read again once no press is under way. */
  let hasNews = false;

  async function writeProfile(write: () => Promise<AccountResult | null>): Promise<Outcome> {
    const { section, profileSaving, epoch } = get();
    if (!activeAccountId(section)) return outcomeOf("Sign in to update your profile.");
    if (profileSaving) return outcomeOf("Velmora is already saving your profile.");
    reading = undefined;
    set({ profileSaving: true, profileError: null });
    const result = await write();
    if (epoch !== get().epoch) return outcomeOf("Your account changed before the profile update finished.");
    const refusal = refusalOf(result, UNREACHABLE);
    set({ profileSaving: false, profileError: refusal ?? null });
    if (result?.type === "profile") {
      reading = undefined;
      set({ profile: result.profile });
    }
    return outcomeOf(refusal);
  }

  /** Posts a clip or takes it down, and changes the list of posts, their count and the clip's cloud state at once. */
  async function changePost(type: `account.profile.${"post" | "unpost"}`, clipId: string): Promise<Outcome> {
    const { epoch } = get();
    const changing = type === "account.profile.post" ? "posting" : "unposting";
    set({ [changing]: [...get()[changing], clipId], profileError: null });
    const result = await get().send({ type, clip_id: clipId });
    const refusal = refusalOf(result, UNREACHABLE);
    set({
      [changing]: get()[changing].filter((id) => id !== clipId),
      ...(refusal && epoch === get().epoch && { profileError: refusal }),
    });
    if (result?.type === "posted-clip" || result?.type === "unposted-clip") {
      const [post, publicId] =
        result.type === "posted-clip" ? [[result.clip], result.clip.id] : [[], result.clip_id];
      const { postedClips, profile } = get();
      const posted_count = Math.max(0, (profile?.posted_count ?? 0) + (post.length || -1));
      if (profile) reading = undefined;
      changes += 1;
      set({
        ...withCloudClip(get(), result.cloud),
        postedClips: [...post, ...postedClips.filter(({ id }) => id !== publicId)],
        profile: profile && { ...profile, posted_count },
      });
    }
    // After a refusal, too: a later try may have been answered first.
    if (hasNews) get().followPosts();
    return outcomeOf(refusal);
  }

  async function sendAndFileError(command: AccountCommand) {
    set({ profileError: null });
    const result = await get().send(command);
    if (result?.type === "error") set({ profileError: result.error.message });
    return result;
  }

  return {
    loadProfile() {
      const { section, epoch, send } = get();
      if (!activeAccountId(section)) return Promise.resolve();
      if (reading?.epoch === epoch) return reading.done;
      set({ profileError: null });
      const done: Promise<void> = send({ type: "account.profile.get" }).then((result) => {
        if (reading?.done !== done || epoch !== get().epoch) return;
        reading = undefined;
        if (result?.type === "profile") set({ profile: result.profile });
        else set({ profileError: refusalOf(result, UNREACHABLE) ?? null });
      });
      reading = { epoch, done };
      return done;
    },

    saveProfile: (settings) => writeProfile(() => get().send({ type: "account.profile.update", settings })),
    setAvatar: (bytes, content_type) =>
      writeProfile(() => get().send({ type: "account.profile.avatar.set", bytes, content_type })),
    clearAvatar: () => writeProfile(() => get().send({ type: "account.profile.avatar.clear" })),

    async loadPostedClips(which = "newest") {
      const { postedClips, morePostedClips } = get();
      const before = changes;
      const isOlder = which === "older" && morePostedClips !== null;
      const posts = new Map((isOlder ? postedClips : []).map((post) => [post.id, post]));
      let cursor = isOlder ? morePostedClips : null;
      // An older post, too, may be public no longer, so as many are read again as are shown.
      let unread = isOlder ? 0 : postedClips.length;
      let page: PostedClipView[];
      do {
        const result = await sendAndFileError({
          type: "account.profile.clips",
          cursor: cursor ?? undefined,
        });
        if (result?.type !== "profile-clips") return;
        page = result.clips;
        for (const post of page) posts.set(post.id, post);
        cursor = result.next_cursor;
        unread -= page.length;
      } while (cursor && page.length > 0 && unread > page.length / 2);
      if (before !== changes) return void get().loadPostedClips(which);
      set({ postedClips: [...posts.values()], morePostedClips: cursor });
    },

    followPosts() {
      const { posting, unposting, loadProfile, loadPostedClips } = get();
      hasNews = posting.length + unposting.length > 0;
      if (!hasNews) void Promise.all([loadProfile(), loadPostedClips()]);
    },

    postClip: (clipId) => changePost("account.profile.post", clipId),
    async callOffPost(clip_id) {
      set({ posting: get().posting.filter((id) => id !== clip_id) });
      // An error needs no message here: the post is called off even while the service cannot be reached, and the clip's
      // cloud state shows it.
      await get().send({ type: "account.profile.call-off", clip_id });
    },
    unpostClip: (clipId) => changePost("account.profile.unpost", clipId),

    async openProfilePage() {
      await sendAndFileError({ type: "account.profile.open", target: "profile" });
    },
    async openPostedClip(clipId) {
      const result = await sendAndFileError({
        type: "account.profile.open",
        target: "clip",
        clip_id: clipId,
      });
      return outcomeOf(refusalOf(result, UNREACHABLE));
    },
  };
};
