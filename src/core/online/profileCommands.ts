import { z } from "zod";
import { postedClipViewSchema } from "#contract/account/profile.ts";
import { tickerSchema } from "#contract/account/tickers.ts";
import type { CreatorProfile } from "#contract/service/account.ts";
import type { PublicClip } from "#contract/service/clips.ts";
import {
  type ApiClient,
  checkAnswer,
  DesktopApiError,
  isGone,
  notPosted,
  toClipPostStatusView,
  toPostedClipView,
  toProfileView,
  usableOf,
} from "#core/account/index.ts";
import type { CommandContext, Commands } from "./commands.ts";

const postedClipsSchema = z.object({
  items: z.array(z.custom<PublicClip | null>()),
  next_cursor: z.string().nullish(),
});
const postStatusSchema = z.object({
  id: z.string(),
  cloud_id: z.string(),
  post: z.object({ views: z.number().nullish() }).nullish(),
});

/** The commands about the creator's profile, the web site's pages and the ticker catalogue. */
export function profileCommands({ graph }: CommandContext) {
  const { api, pages, siteOrigin } = graph;
  const profile = async (ask: (client: ApiClient) => Promise<CreatorProfile>) =>
    ({ type: "profile", profile: toProfileView(await api.call(ask)) }) as const;

  return {
    "account.profile.get": () => profile((client) => client.getProfile()),
    "account.profile.update": ({ settings }) => profile((client) => client.updateProfileSettings(settings)),
    "account.profile.avatar.set": ({ bytes, content_type }) =>
      profile((client) => client.uploadAvatar(decodeBase64Image(bytes), content_type)),
    "account.profile.avatar.clear": () => profile((client) => client.deleteAvatar()),

    async "account.profile.clip-status"({ clip_id }) {
      const correct = graph.cloud.beforeListing();
      try {
        const record = await api.call((client) => client.getClip(clip_id));
        const clip = checkAnswer(postStatusSchema, record);
        correct(record);
        return { type: "profile-clip-status", status: toClipPostStatusView(clip, siteOrigin) };
      } catch (error) {
        if (!isGone(error)) throw error;
        return { type: "profile-clip-status", status: notPosted(clip_id) };
      }
    },

    async "account.profile.clips"({ cursor }) {
      const page = checkAnswer(
        postedClipsSchema,
        await api.call((client) => client.listMyPostedClips(cursor)),
      );
      const views = page.items.map((clip) => clip && toPostedClipView(clip, siteOrigin));
      const clips = usableOf(postedClipViewSchema, views);
      return { type: "profile-clips", clips, next_cursor: page.next_cursor ?? null };
    },

    async "account.profile.open"({ target, clip_id }) {
      if (target === "profile") {
        const { handle } = await api.call((client) => client.getProfile());
        return { type: "opened", target, host: await pages.openProfile(handle) };
      }
      if (!clip_id)
        throw new DesktopApiError({
          code: "invalid_request",
          message: "Velmora needs to know which clip to open.",
        });
      return { type: "opened", target, host: await pages.openClip(clip_id) };
    },

    "account.open": async ({ target }) => ({ type: "opened", target, host: await pages.open(target) }),

    async "tickers.search"({ asset_class, q, limit }) {
      const results = await api.call((client) => client.searchTickers({ asset_class, q, limit }));
      const tickers = usableOf(tickerSchema, results?.tickers);
      return { type: "tickers", results: { ...results, tickers } };
    },
  } satisfies Partial<Commands>;
}

/** The decoder skips characters that are no Base64. So the picture is whole only if encoding it gives the text again. */
function decodeBase64Image(text: string): Buffer {
  const bytes = Buffer.from(text.trim(), "base64");
  const unpadded = (base64: string) => base64.replace(/(?<!=)=+$/, "");
  if (bytes.length > 0 && unpadded(bytes.toString("base64")) === unpadded(text.trim())) return bytes;
  throw new DesktopApiError({
    code: "invalid_request",
    message: "That picture could not be read, so nothing was uploaded.",
  });
}
