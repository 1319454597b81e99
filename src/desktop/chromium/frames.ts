import type { PageFrame } from "../shell.ts";
import type { DevtoolsEvent } from "./devtoolsPipe.ts";

export interface FrameRecord {
  id: string;
  parentId?: string;
  url: string;
  urlFragment?: string;
}

/** Which frame of a page each script context belongs to, so that a request carries its true sender. */
export class Frames {
  private readonly frames = new Map<string, FrameRecord>();
  private readonly contexts = new Map<number, string>();

  /** The page's current address. */
  url = "";

  follow({ method, params }: DevtoolsEvent): void {
    switch (method) {
      case "Page.frameNavigated":
        this.navigated(params.frame as FrameRecord);
        return;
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
        return;
      }
      case "Runtime.executionContextDestroyed":
        this.contexts.delete(params.executionContextId as number);
        return;
      case "Runtime.executionContextsCleared":
        this.contexts.clear();
    }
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
