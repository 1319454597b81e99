import type { PageFrame } from "../shell.ts";
import type { DevtoolsEvent } from "./devtoolsPipe.ts";

export interface FrameRecord {
  id: string;
  parentId?: string;
  url: string;
  urlFragment?: string;
}
/** What Page.getFrameTree answers. */
export interface FrameTree {
  frameTree: { frame: FrameRecord };
}

/** Which frame of a page each script context belongs to, so that a request carries its true sender. */
export class Frames {
  private readonly frames = new Map<string, FrameRecord>();
  private readonly contexts = new Map<number, string>();

  /** The page's current address. */
  url = "";
  /** Whether Chromium has reported the navigation that brought the page's present scripts. */
  private told = true;

  constructor(private readonly askTree: () => Promise<FrameTree>) {}

  follow({ method, params }: DevtoolsEvent): void {
    switch (method) {
      case "Page.frameNavigated": {
        const frame = params.frame as FrameRecord;
        this.navigated(frame);
        if (!frame.parentId) this.told = true;
        return;
      }
      case "Page.navigatedWithinDocument": {
        const { frameId, url } = params as { frameId: string; url: string };
        const frame = this.frames.get(frameId);
        if (frame) this.frames.set(frameId, { ...frame, url, urlFragment: "" });
        if (frame && !frame.parentId) this.url = url;
        return;
      }
      case "Page.frameDetached":
        this.frames.delete(params.frameId as string);
        return;
      case "Runtime.executionContextCreated": {
        const { id, auxData } = params.context as { id: number; auxData?: { frameId?: string } };
        if (auxData?.frameId) this.contexts.set(id, auxData.frameId);
        if (!this.told) this.catchUp().catch(() => {});
        return;
      }
      case "Runtime.executionContextDestroyed":
        this.contexts.delete(params.executionContextId as number);
        return;
      case "Runtime.executionContextsCleared":
        this.contexts.clear();
        this.told = false;
    }
  }

  /**
   * Asks for the page's address. Where navigations overlap, Chromium may listen to the page's new process only once the
   * page has arrived in it, and then never reports the navigation.
   */
  private async catchUp(): Promise<void> {
    const { frameTree } = await this.askTree();
    if (!this.told) this.navigated(frameTree.frame);
  }

  navigated(frame: FrameRecord): void {
    this.frames.set(frame.id, frame);
    if (!frame.parentId) this.url = frame.url + (frame.urlFragment ?? "");
  }

  sender(contextId: number): PageFrame | undefined {
    const frame = this.frames.get(this.contexts.get(contextId) ?? "");
    return frame && { url: frame.url, topLevel: !frame.parentId };
  }
}
