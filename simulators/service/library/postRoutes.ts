/*
 * Registers the routes that post a clip, take it down and list an account's posts on the API
 * server, and the page of a single post on the site server. Posting and listing start from the
 * active caller. The page asks for no caller: it looks through the library's clips for the cloud
 * id and accepts a clip only while it has a post.
 */
import { Refusal } from "../refusal.ts";
import type { Servers } from "../server.ts";
import { html, sendPage } from "../sitePage.ts";
import { publicClipOf } from "./clipLibrary.ts";
import { clipOf, pageOf } from "./clipRoutes.ts";

/** Posting, taking down, and the page at which anybody can watch a post. */
export function postRoutes({ api, site, state }: Servers): void {
  const { clips, origins } = state;

  api.post<{ Params: { clipId: string } }>("/v1/clips/:clipId/post", (request) => {
    const clip = clips.find(state.activeCaller(request), request.params.clipId);
    if (!clip) throw new Refusal(409, "clip_not_exportable", "The clip is not in the library.");
    clips.post(clip);
    return publicClipOf(clip, origins.site);
  });
  api.delete("/v1/clips/:clipId/post", (request, reply) => {
    clips.unpost(clipOf(state, request));
    return reply.status(204).send();
  });
  api.get("/v1/me/profile/clips", (request) =>
    pageOf(
      clips.postedBy(state.activeCaller(request)),
      request,
      ({ post }) => post!.number,
      (clip) => publicClipOf(clip, origins.site),
    ),
  );

  site.get<{ Params: { id: string } }>("/c/:id", ({ params }, reply) => {
    const clip = [...clips.all].find(({ cloud_id, post }) => post && cloud_id === params.id);
    if (!clip) return sendPage(reply.status(404), "No such clip", html`<p>This clip is not public.</p>`);
    // Counted before the public record is made, so that the record can include this visit.
    clip.views++;
    const { symbol, direction, pnl, handle, views, video_url, thumbnail_url } = publicClipOf(
      clip,
      origins.site,
    );
    // Only null leaves the result out; an amount of 0 is still shown. The currency goes before the
    // unit: 12.5 with "USD" reads "12.5 USD", and without a currency it might read "12.5 ticks".
    const result = pnl.amount !== null && ` · ${pnl.amount} ${pnl.currency ?? pnl.unit}`;
    const events = clip.metadata?.events ?? [];
    return sendPage(
      reply,
      `${symbol} ${direction}`,
      html`<video src="${video_url}" poster="${thumbnail_url}" controls></video>
        <p><a href="/u/${handle}">@${handle}</a>${result} · ${views} views</p>
        ${events.map(({ at_seconds, label }) => html`<p><small>${at_seconds.toFixed(1)} s</small> ${label}</p>`)}`,
    );
  });
}
