/*
 * Holds the listeners, request handlers and current document of one window, while a subclass
 * supplies the loading. Pages and documents both become addresses from the shared page files and
 * go through `loadUrl`. A subclass emits on the protected listeners and passes page requests to
 * `answerRequest`.
 */
import type { PageFrame, RequestHandler, Unsubscribe, WindowEvents } from "../shell.ts";
import { Listeners } from "./listeners.ts";
import type { PageFiles } from "./pageFiles.ts";

/** What is the same in every desktop's windows: who listens, who answers the page, and which of our pages it shows. */
export abstract class PageWindow {
  protected readonly events = new Listeners<WindowEvents>();
  protected readonly receivers = new Listeners<Record<string, (...args: unknown[]) => void>>();
  /**
   * Until the application sets a rule, every navigation that is put to this function is denied.
   */
  protected decide: (address: string) => "allow" | "deny" = () => "deny";
  protected openRequested: (address: string) => void = () => {};
  private readonly handlers = new Map<string, RequestHandler>();
  /** The address of the document in memory that this window shows or showed. */
  private document = "";

  constructor(private readonly files: PageFiles) {
    this.on("closed", () => files.forgetDocument(this.document));
  }

  abstract loadUrl(url: string): Promise<void>;

  loadPage(file: string): Promise<void> {
    return this.loadUrl(this.files.address(file));
  }

  loadDocument(html: string): Promise<void> {
    // The earlier document goes first, so a window keeps at most one. Its old address answers 404
    // from then on.
    this.files.forgetDocument(this.document);
    this.document = this.files.keepDocument(html);
    return this.loadUrl(this.document);
  }

  on<E extends keyof WindowEvents>(event: E, listener: WindowEvents[E]): Unsubscribe {
    return this.events.on(event, listener);
  }

  onNavigate(decide: (address: string) => "allow" | "deny"): void {
    this.decide = decide;
  }

  onOpenRequest(listener: (address: string) => void): void {
    this.openRequested = listener;
  }

  handle(channel: string, handler: RequestHandler): Unsubscribe {
    this.handlers.set(channel, handler);
    return () => {
      // A channel has one handler and the latest wins. The unsubscribe of a replaced handler must
      // not remove its successor.
      if (this.handlers.get(channel) === handler) this.handlers.delete(channel);
    };
  }

  receive(channel: string, listener: (...args: unknown[]) => void): Unsubscribe {
    return this.receivers.on(channel, listener);
  }

  /**
   * What the handler throws, or a promise it returns, passes to the caller untouched.
   */
  protected answerRequest(channel: string, frame: PageFrame | undefined, args: unknown[]): unknown {
    const handler = this.handlers.get(channel);
    if (!handler) throw new Error(`No handler registered for "${channel}".`);
    return handler(frame, args);
  }
}
