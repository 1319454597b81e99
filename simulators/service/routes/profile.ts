/*
 * Lets owners read and edit their profile and picture through the API, and shows profiles and
 * pictures on the web site. The profile lives on the account object; edits are merged into it in
 * place, and the answer is built from it afresh. The public page uses that same record, so its
 * counts agree with what the owner sees.
 */
import { z } from "zod";
import { profileLinkSchema, profileSettingsPatchSchema, SOCIAL_HANDLE } from "#contract/account/profile.ts";
import type { CreatorProfile } from "#contract/service/account.ts";
import { type Account, avatarUrl, type Profile, randomId } from "../accounts.ts";
import { parse, Refusal } from "../refusal.ts";
import type { Servers } from "../server.ts";
import { html, sendPage } from "../sitePage.ts";

const MAX_AVATAR_BYTES = 2 * 1024 * 1024;
/** How a picture of each kind begins, in hexadecimal. */
const SIGNATURES: Partial<Record<string, RegExp>> = {
  "image/jpeg": /^ffd8ff/,
  "image/png": /^89504e47/,
  "image/webp": /^52494646.{8}57454250/,
};

/** What the service demands beyond the application's own checks. */
const stricterSchema = z.object({
  links: z.array(profileLinkSchema.extend({ url: z.url("is not a web address") })).optional(),
  socials: z
    .record(
      z.string(),
      z.string().refine((handle) => !handle || SOCIAL_HANDLE.test(handle), "is not a handle"),
    )
    .optional(),
});

/** The creator's profile: as its owner edits it, and as the web site shows it to everybody. */
export function profileRoutes({ api, site, state }: Servers): void {
  // The stored avatar, with its bytes, is left out and replaced by an address. Counts are summed
  // from the posts at each call, so they cannot go stale.
  function record(account: Account): CreatorProfile {
    const { avatar: _, ...profile } = account.profile;
    const posts = state.postsOf(account);
    return {
      ...profile,
      handle: account.username,
      avatar_url: avatarUrl(account, state.origins.site),
      posted_count: posts.length,
      total_views: posts.reduce((sum, { views }) => sum + views, 0),
      public_url: account.username && `${state.origins.site}/u/${account.username.toLowerCase()}`,
    };
  }
  // The time comes last in the merge and so wins over any updated_at among the changes. A key that
  // is present with undefined still overwrites, which is how a picture is removed.
  function change(account: Account, changes: Partial<Profile>): CreatorProfile {
    Object.assign(account.profile, changes, { updated_at: state.clock.iso() });
    return record(account);
  }

  api.get("/v1/me/profile", (request) => record(state.activeCaller(request)));

  api.patch("/v1/me/profile/settings", (request) => {
    const account = state.activeCaller(request);
    const patch = parse(profileSettingsPatchSchema, request.body);
    // Run only for its refusals: what gets saved is the patch from the first schema. An empty
    // social handle passes.
    parse(stricterSchema, patch);
    return change(account, patch);
  });

  api.put("/v1/me/profile/avatar", (request) => {
    const account = state.activeCaller(request);
    // Bytes arrive as a Buffer because the server's catch-all parser takes content types that have
    // no parser of their own.
    const { body: bytes } = request;
    const contentType = request.headers["content-type"] ?? "";
    // Twelve bytes make 24 hexadecimal digits, just what the longest pattern needs: 8, any 8, then
    // 8 more. An unlisted content type has no pattern and is refused, so the type stored below is
    // always one of the listed ones.
    if (!Buffer.isBuffer(bytes) || !SIGNATURES[contentType]?.test(bytes.toString("hex", 0, 12)))
      throw new Refusal(415, "unsupported_media_type", "That is no JPEG, PNG or WebP picture.");
    if (bytes.length > MAX_AVATAR_BYTES)
      throw new Refusal(413, "request_too_large", "The picture is over 2 MiB.");
    // Each upload gets a new id, so the old picture's id finds nothing from then on.
    return change(account, { avatar: { id: randomId("av"), contentType, bytes } });
  });

  api.delete("/v1/me/profile/avatar", (request) =>
    change(state.activeCaller(request), { avatar: undefined }),
  );

  site.get<{ Params: { id: string } }>("/avatars/:id", ({ params }, reply) => {
    // Pictures have no index of their own; the search goes through the accounts' current profiles.
    const avatar = state.accounts.all.find(({ profile }) => profile.avatar?.id === params.id)?.profile.avatar;
    return avatar ? reply.type(avatar.contentType).send(avatar.bytes) : reply.callNotFound();
  });

  site.get<{ Params: { handle: string } }>("/u/:handle", ({ params }, reply) => {
    const account = state.accounts.byHandle(params.handle);
    // Answered as a page rather than by throwing, since the error handler would send JSON to a
    // browser.
    if (!account)
      return sendPage(reply.status(404), "No such profile", html`<p>Nobody has this username.</p>`);
    const { display_name, bio, links, socials, theme } = account.profile;
    const { avatar_url, posted_count, total_views } = record(account);
    return sendPage(
      reply,
      display_name,
      html`${avatar_url && html`<img src="${avatar_url}" alt="" width="96">`}
        <p><b style="color: ${theme.accent}">@${account.username}</b> · ${posted_count} clips · ${total_views} views</p>
        <p>${bio}</p>
        ${links.map(({ title, url }) => html`<p><a href="${url}">${title}</a></p>`)}
        ${Object.entries(socials).map(([platform, handle]) => html`<p>${platform}: ${handle}</p>`)}
        ${state
          .postsOf(account)
          .map(
            ({ id, symbol, direction, thumbnail_url }) =>
              html`<p><a href="/c/${id}">${thumbnail_url && html`<img src="${thumbnail_url}" alt="">`} ${symbol} ${direction}</a></p>`,
          )}`,
    );
  });
}
