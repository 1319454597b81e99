import { createStore } from "zustand";
import type { DesktopApi, DesktopEvent } from "#contract/desktopApi.ts";
import { needsProxy, type ProxySegment, proxyKeyFor } from "#model/editing/segmentProxy.ts";
import { clipMediaUrl } from "../../logic/mediaAddresses.ts";
import type { PreviewSource, Proxies, ProxyEntry } from "./previewSource.ts";

/** Nothing is rendered while the user is still changing the plan. */
const SETTLE_MILLISECONDS = 600;

type QueueCounts = Record<"pending" | "done" | "total", number>;

/**
 * Asks the core for the proxies of one clip's fast segments, and follows each to "ready" or "failed". A proxy is a video
 * that already runs at its segment's speed, for players that cannot play so fast.
 */
export class SegmentProxies {
  readonly store = createStore<{ proxies: Proxies; queue?: QueueCounts }>(() => ({ proxies: {} }));
  private segments: readonly ProxySegment[] = [];
  private readonly refused = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    private readonly clipId: string,
    private readonly platform: string,
    private readonly desktop: Pick<DesktopApi, "ensureSegmentProxy">,
  ) {}

  /** Asks for the proxies that this plan lacks, once it has stood still. An empty plan ends all asking. */
  want(segments: readonly ProxySegment[]): void {
    this.segments = segments.filter((segment) => needsProxy(segment, this.platform));
    clearTimeout(this.timer);
    if (this.segments.length > 0) this.timer = setTimeout(() => this.request(), SETTLE_MILLISECONDS);
  }

  /** A save deletes the files that its plan does not use; an undo that needs one again has to ask again. */
  forgetAllBut(saved: readonly ProxySegment[]): void {
    const kept = new Set(saved.map(proxyKeyFor));
    for (const [key, { status }] of Object.entries(this.store.getState().proxies)) {
      if (kept.has(key) || status !== "ready") continue;
      this.refused.delete(key);
      this.forget(key);
    }
  }

  /** The first time it is asked for again; the second time it has failed for good. */
  markUnplayable(key: string): void {
    if (this.refused.has(key)) this.put(key, { status: "failed" });
    else this.forget(key);
    this.refused.add(key);
  }

  hear({ type, payload }: DesktopEvent): void {
    if (type === "proxy-queue" && payload.clipId === this.clipId) this.store.setState({ queue: payload });
    if (type !== "proxy-progress" || payload.clipId !== this.clipId) return;
    const { key, ratio } = payload;
    if (this.store.getState().proxies[key]?.status === "rendering")
      this.put(key, { status: "rendering", ratio });
  }

  private request(): void {
    for (const { start, end, speed } of this.segments) {
      const key = proxyKeyFor({ start, end, speed });
      if (this.store.getState().proxies[key]) continue;
      this.put(key, { status: "rendering" });
      this.desktop.ensureSegmentProxy(this.clipId, { start, end, speed }).then(
        ({ path }) => this.put(key, { status: "ready", url: clipMediaUrl(path)! }),
        () => this.put(key, { status: "failed" }),
      );
    }
  }

  private put(key: string, entry: ProxyEntry): void {
    this.store.setState(({ proxies }) => ({ proxies: { ...proxies, [key]: entry } }));
  }

  private forget(key: string): void {
    this.store.setState(({ proxies: { [key]: _, ...proxies } }) => ({ proxies }));
    this.want(this.segments);
  }
}

/** What the transport says behind the speed while fast previews are missing. */
export function describeProxyWait(
  queue: QueueCounts | undefined,
  source: PreviewSource | undefined,
  speed: number | undefined,
): string {
  if (queue && queue.total > 0 && queue.pending > 0)
    return ` · Preparing ${Math.min(queue.done + 1, queue.total)} of ${queue.total} fast previews…`;
  const proxy = source?.awaited;
  if (!proxy) return "";
  if (proxy.status === "failed") return ` · ${speed}x preview failed, showing ${source.rate}x`;
  const percent = proxy.ratio === undefined ? "" : ` ${Math.round(proxy.ratio * 100)}%`;
  return ` · preparing ${speed}x preview${percent}…`;
}
