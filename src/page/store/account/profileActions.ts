import type { AccountCommand } from "#contract/account/commands.ts";
import type { PostedClipView } from "#contract/account/profile.ts";
import type { CloudClipView } from "#contract/account/section.ts";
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
  | "loadMorePostedClips"
  | "postClip"
  | "unpostClip"
  | "openProfilePage"
  | "openPostedClip"
> = (set, get) => {
  /** The read under way. A write or a post forgets it, so that it cannot undo them. */
  let reading: { epoch: number; done: Promise<void> } | undefined;
  /** Rises with every listing, post and take-down: a list that was asked for before would undo them. */
  let postsRevision = 0;

  async function writeProfile(command: AccountCommand): Promise<Outcome> {
    const { section, profileSaving, epoch } = get();
    if (!activeAccountId(section)) return outcomeOf("Sign in to update your profile.");
    if (profileSaving) return outcomeOf("Velmora is already saving your profile.");
    reading = undefined;
    set({ profileSaving: true, profileError: null });
    const result = await get().send(command);
    if (epoch !== get().epoch) return outcomeOf("Your account changed before the profile update finished.");
    const refusal = refusalOf(result, UNREACHABLE);
    set({ profileSaving: false, profileError: refusal ?? null });
    if (result?.type === "profile") {
      reading = undefined;
      set({ profile: result.profile });
    }
    return outcomeOf(refusal);
  }

  async function changePost(type: `account.profile.${"post" | "unpost"}`, clipId: string): Promise<Outcome> {
    const { postingClipId, epoch } = get();
    if (postingClipId) return outcomeOf("Velmora is already changing a clip.");
    set({ postingClipId: clipId, profileError: null });
    const result = await get().send({ type, clip_id: clipId });
    const refusal = refusalOf(result, UNREACHABLE);
    if (epoch === get().epoch) set({ postingClipId: null, profileError: refusal ?? null });
    if (result?.type === "posted-clip") filePost(result.clip.id, result.cloud, 1, result.clip);
    if (result?.type === "unposted-clip") filePost(result.clip_id, result.cloud, -1);
    return outcomeOf(refusal);
  }

  /** The list, the count and the clip's chip change together. Without `post` the clip was taken down. */
  function filePost(publicId: string, cloud: CloudClipView, added: number, post?: PostedClipView) {
    const { postedClips, profile } = get();
    const others = postedClips.filter(({ id }) => id !== publicId);
    postsRevision++;
    if (profile) reading = undefined;
    set({
      ...withCloudClip(get(), cloud),
      postedClips: post ? [post, ...others] : others,
      profile: profile && { ...profile, posted_count: Math.max(0, profile.posted_count + added) },
    });
  }

  async function sendAndFileError(command: AccountCommand) {
    const result = await get().send(command);
    if (result?.type === "error") set({ profileError: result.error.message });
    return result;
  }

  /** Nothing when it failed, or when the list has changed meanwhile. */
  async function readPosts(cursor?: string) {
    const revision = ++postsRevision;
    const result = await sendAndFileError({ type: "account.profile.clips", cursor });
    return result?.type === "profile-clips" && revision === postsRevision ? result : undefined;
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

    saveProfile: (settings) => writeProfile({ type: "account.profile.update", settings }),
    setAvatar: (bytes, content_type) =>
      writeProfile({ type: "account.profile.avatar.set", bytes, content_type }),
    clearAvatar: () => writeProfile({ type: "account.profile.avatar.clear" }),

    async loadPostedClips() {
      if (!activeAccountId(get().section)) return;
      const page = await readPosts();
      if (!page) return;
      const { postedClips, morePostedClips } = get();
      // Whoever has read on keeps the older ones, unless others may have come in between.
      const last = postedClips.findIndex(({ id }) => id === page.clips.at(-1)?.id);
      const older = last < 0 || !page.next_cursor ? [] : postedClips.slice(last + 1);
      set({
        postedClips: [...page.clips, ...older],
        morePostedClips: older.length > 0 ? morePostedClips : page.next_cursor,
      });
    },

    async loadMorePostedClips() {
      const page = await readPosts(get().morePostedClips ?? undefined);
      if (!page) return;
      const held = new Set(get().postedClips.map(({ id }) => id));
      const added = page.clips.filter(({ id }) => !held.has(id));
      set({ postedClips: [...get().postedClips, ...added], morePostedClips: page.next_cursor });
    },

    postClip: (clipId) => changePost("account.profile.post", clipId),
    unpostClip: (clipId) => changePost("account.profile.unpost", clipId),

    async openProfilePage() {
      await sendAndFileError({ type: "account.profile.open", target: "profile" });
    },
    async openPostedClip(clipId) {
      await sendAndFileError({ type: "account.profile.open", target: "clip", clip_id: clipId });
    },
  };
};
