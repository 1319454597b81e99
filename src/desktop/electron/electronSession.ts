/*
 * Lays permission rules, response headers and protocol handlers over the Electron session of one
 * partition. The setters only store their values until `open` fetches the session. The permission
 * handlers read the stored rule at each question, so a later rule holds at once, while changed
 * headers need a new listener.
 */
import { type Session, session } from "electron";
import type { PageFiles } from "../common/pageFiles.ts";
import type { MediaRequest, MediaResponse, PagePermission, PageSession } from "../shell.ts";
import { permissionsAskedFor, webResponse, withHeaders } from "./translations.ts";

/** The application's own pages. Unlike data addresses they are a secure context, which the camera needs. */
export const PAGE_SCHEME = "velmora-app";

export type MediaHandlers = Map<string, (request: MediaRequest) => Promise<MediaResponse>>;

/**
 * Takes its rules at any time. Electron has sessions only once it is ready, and gets the rules with the first window.
 */
export class ElectronSession implements PageSession {
  private rule: (permission: PagePermission) => boolean = () => false;
  private headers: Record<string, string> = {};
  private opened?: Session;

  constructor(
    private readonly partition: string,
    private readonly files: PageFiles,
    private readonly media: MediaHandlers,
  ) {}

  setPermissionRule(rule: (permission: PagePermission) => boolean): void {
    this.rule = rule;
  }

  setResponseHeaders(headers: Record<string, string>): void {
    this.headers = headers;
    this.layHeadersOver();
  }

  open(): void {
    // Each new window of the partition leads here, but the handlers may be registered only once.
    if (this.opened) return;
    const own = session.fromPartition(this.partition);
    this.opened = own;
    // A request that translates into two permissions is refused as a whole when the rule refuses
    // one of them.
    const grants = (name: string, mediaKinds?: string[]) =>
      permissionsAskedFor(name, mediaKinds).every(this.rule);
    own.setPermissionRequestHandler((_page, name, answer, details) =>
      answer(grants(name, "mediaTypes" in details ? details.mediaTypes : undefined)),
    );
    own.setPermissionCheckHandler((_page, name, _origin, { mediaType }) =>
      grants(name, mediaType ? [mediaType] : []),
    );
    own.protocol.handle(PAGE_SCHEME, async ({ url }) => {
      const { body, ...head } = await this.files.answer(url);
      return new Response(body, head);
    });
    // The schemes are those known at opening. Their handler is looked up at each request, so one
    // that is replaced later also serves a session that is already open.
    for (const scheme of this.media.keys())
      own.protocol.handle(scheme, async ({ url, headers }) => {
        const answer = await this.media.get(scheme)?.({ url, headers: Object.fromEntries(headers) });
        return answer ? webResponse(answer) : Response.error();
      });
    this.layHeadersOver();
  }

  private layHeadersOver(): void {
    const { headers } = this;
    // Electron keeps one listener for this event: a new one replaces the old, and null removes it.
    if (Object.keys(headers).length === 0) this.opened?.webRequest.onHeadersReceived(null);
    else
      this.opened?.webRequest.onHeadersReceived(({ responseHeaders = {} }, answer) =>
        answer({ responseHeaders: withHeaders(responseHeaders, headers) }),
      );
  }
}
