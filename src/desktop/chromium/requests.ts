import type { PageFiles } from "../common/pageFiles.ts";
import type { Browser } from "./browser.ts";
import type { DevtoolsEvent } from "./devtoolsPipe.ts";
import type { LoopbackServer } from "./loopbackServer.ts";
import { MEDIA_DETOUR } from "./pageBridge.ts";

interface PausedRequest {
  requestId: string;
  frameId: string;
  resourceType: string;
  request: { url: string };
  responseStatusCode?: number;
  responseHeaders?: { name: string; value: string }[];
}

interface RequestRules {
  files: PageFiles;
  server: LoopbackServer;
  /** Decides about the documents that pages want to go to. */
  allowsNavigation(frameId: string, url: string): boolean;
  /** The window whose page this frame is; nothing for a frame inside a page. */
  pageOf(frameId: string): { url(): string; connected: Promise<void> } | undefined;
  /** Laid over every response. */
  responseHeaders(): Record<string, string>;
}

/** Every request of every page passes here before it leaves Chromium. */
export async function guardRequests(browser: Browser, rules: RequestRules): Promise<void> {
  const { files, server } = rules;

  async function decide(paused: PausedRequest): Promise<void> {
    const { requestId, request, frameId } = paused;
    const fail = (errorReason: string) => browser.send("Fetch.failRequest", { requestId, errorReason });
    if (paused.responseStatusCode !== undefined) return void (await layHeadersOver(paused));
    if (
      paused.resourceType === "Document" &&
      !request.url.startsWith(server.blankAddress) &&
      !rules.allowsNavigation(frameId, request.url)
    )
      return void (await fail("Aborted"));

    const { pathname, search } = new URL(request.url);
    const asked = `${pathname}?` === MEDIA_DETOUR ? decodeURIComponent(search.slice(1)) : request.url;
    if (server.handlers.has(new URL(asked).protocol.slice(0, -1))) return fetchMedia(paused, asked);
    if (files.owns(request.url) && paused.resourceType === "Script") {
      // No script may run before the page has its bridge.
      await rules.pageOf(frameId)?.connected;
      await browser.send("Fetch.continueRequest", { requestId, url: server.addressFor(request.url) });
      return;
    }
    if (files.owns(request.url)) {
      const { status, headers, body } = await files.answer(request.url);
      const own = Object.entries(headers).map(([name, value]) => ({ name, value }));
      await browser.send("Fetch.fulfillRequest", {
        requestId,
        responseCode: status,
        responseHeaders: withHeaders(own, rules.responseHeaders()),
        body: body.toString("base64"),
      });
      return;
    }
    const interceptResponse = Object.keys(rules.responseHeaders()).length > 0;
    await browser.send("Fetch.continueRequest", { requestId, interceptResponse });
  }

  /**
   * A video takes all its byte ranges from one origin, and an address of a scheme that Chromium does not know has
   * none: its second range would be refused. So it is first sent on the detour through its page's origin.
   */
  async function fetchMedia(paused: PausedRequest, asked: string): Promise<void> {
    const { requestId, request, resourceType, frameId } = paused;
    const page = rules.pageOf(frameId)?.url();
    if (resourceType !== "Media" || asked !== request.url || !page?.startsWith("http"))
      return void (await browser.send("Fetch.continueRequest", { requestId, url: server.addressFor(asked) }));
    const detour = new URL(MEDIA_DETOUR + encodeURIComponent(asked), page);
    const responseHeaders = [{ name: "location", value: detour.href }];
    await browser.send("Fetch.fulfillRequest", { requestId, responseCode: 307, responseHeaders });
  }

  async function layHeadersOver(paused: PausedRequest): Promise<void> {
    const { requestId, responseStatusCode: responseCode, resourceType } = paused;
    const responseHeaders = withHeaders(paused.responseHeaders ?? [], rules.responseHeaders());
    const answer = { requestId, responseCode, responseHeaders };
    // Chromium has already read a document's policy from its headers; only an answer of ours is read anew.
    const isPage = resourceType === "Document" && responseCode === 200;
    if (!isPage) return void (await browser.send("Fetch.continueResponse", answer));
    const content = await browser.send<{ body: string; base64Encoded: boolean }>("Fetch.getResponseBody", {
      requestId,
    });
    const body = content.base64Encoded ? content.body : Buffer.from(content.body).toString("base64");
    await browser.send("Fetch.fulfillRequest", { ...answer, body });
  }

  browser.on((event: DevtoolsEvent) => {
    if (event.method !== "Fetch.requestPaused") return;
    const paused = event.params as unknown as PausedRequest;
    decide(paused)
      .catch(() => browser.send("Fetch.failRequest", { requestId: paused.requestId, errorReason: "Failed" }))
      // A request whose page has gone meanwhile needs no answer.
      .catch(() => {});
  });
  await browser.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
}

function withHeaders(headers: { name: string; value: string }[], laidOver: Record<string, string>) {
  const names = new Set(Object.keys(laidOver).map((name) => name.toLowerCase()));
  const kept = headers.filter(({ name }) => !names.has(name.toLowerCase()));
  return [...kept, ...Object.entries(laidOver).map(([name, value]) => ({ name, value }))];
}
