import { createStore } from "zustand";
import type { AutoEditOptions } from "#contract/desktopApi.ts";
import type { ClipRecord } from "#model/clip.ts";
import { playable } from "#model/effectiveEdit.ts";
import { desktop } from "../../store/desktop.ts";
import { errorMessage, useVelmoraStore } from "../../store/index.ts";
import type { EditorState, TextElement } from "../model/document.ts";
import type { TextElementInput } from "../model/elements.ts";
import { documentsEqual } from "../model/equality.ts";
import { DEFAULT_TEXT_STYLE } from "../model/limits.ts";
import { newElementRange } from "../model/plan.ts";
import { Playback } from "../preview/playback.ts";
import { SegmentProxies } from "../preview/segmentProxies.ts";
import { ClipDocument } from "./clipDocument.ts";

export type EditorDialog =
  { kind: "text"; draft: TextElementInput; editingId?: string } | { kind: "speed" } | { kind: "auto-edit" };

/** What the screen holds besides the document. None of it is saved or undone. */
export interface ScreenState {
  tool: "cursor" | "split";
  showSource: boolean;
  /** The speed menu is open. It is drawn only while a segment is selected. */
  speedOpen: boolean;
  /** The next drag over the stage pins a region. */
  picking: boolean;
  dialog?: EditorDialog;
  autoEditRun?: { phase?: "market" | "planning" };
  /** Says in a sentence what the last Auto Edit was planned from. */
  autoEditDataSource?: string;
  /** Asks whether to keep the last Auto Edit, until the document changes again. */
  autoEditOffer?: { summary: string; budget?: string; before: EditorState; applied: EditorState };
}

/** The controller of the editor's screen, for one clip: it joins the document, the preview and the core. */
export class Editor {
  readonly document: ClipDocument;
  readonly proxies: SegmentProxies;
  readonly playback: Playback;
  readonly screen;
  private isOpen = false;

  constructor(clip: ClipRecord, platform: string) {
    this.document = ClipDocument.of(clip);
    this.proxies = new SegmentProxies(clip.id, platform, desktop());
    this.playback = new Playback(this.document, this.proxies, platform);
    this.screen = createStore<ScreenState>(() => ({
      tool: "cursor",
      showSource: false,
      speedOpen: false,
      picking: false,
    }));
  }

  /** Starts everything, and returns what ends it. */
  open(): () => void {
    const { document, proxies, playback, screen } = this;
    this.isOpen = true;
    document.open();
    proxies.want(document.state.segments);
    playback.follow();
    const { unsavedCamera } = document;
    useVelmoraStore.setState({ unsavedCamera });
    const subscriptions = [
      proxies.store.subscribe(() => playback.follow()),
      document.store.subscribe(({ history: { present }, clip }, before) => {
        if (present.segments !== before.history.present.segments) proxies.want(present.segments);
        if (clip.userEdit?.updatedAt !== before.clip.userEdit?.updatedAt)
          proxies.forgetAllBut(clip.userEdit?.segments ?? []);
        playback.follow();
        const offer = screen.getState().autoEditOffer;
        if (offer && !documentsEqual(offer.applied, present)) this.keepAutoEdit();
      }),
      desktop().onEvent((event) => {
        proxies.hear(event);
        if (event.type !== "auto-edit-progress" || event.payload.clipId !== document.clip.id) return;
        if (screen.getState().autoEditRun) screen.setState({ autoEditRun: { phase: event.payload.phase } });
      }),
    ];
    return () => {
      this.isOpen = false;
      useVelmoraStore.setState({ unsavedCamera: undefined });
      for (const unsubscribe of subscriptions) unsubscribe();
      proxies.want([]);
      playback.release();
      void document.close();
    };
  }

  showDialog(dialog: EditorDialog | undefined): void {
    this.screen.setState({ dialog });
  }

  writeNewCaption(): void {
    const { state } = this.document;
    const range = newElementRange(state.segments, state.playheadOutputSeconds);
    if (range) this.showDialog({ kind: "text", draft: { content: "", style: DEFAULT_TEXT_STYLE, ...range } });
    else this.document.notify("There is not enough kept footage here for a caption.");
  }

  editCaption(caption: TextElement): void {
    this.showDialog({ kind: "text", draft: caption, editingId: caption.id });
  }

  togglePicking(): void {
    if (this.document.state.selectedLayoutId)
      this.document.notify(
        "Pinned regions are available in Original composition. Remove the layout to add a region.",
      );
    else this.screen.setState(({ picking }) => ({ picking: !picking }));
  }

  /** Applies the core's plan as one undo step. An answer that comes after the editor was left is dropped. */
  async runAutoEdit(options: AutoEditOptions): Promise<void> {
    const { document, screen } = this;
    document.notify(undefined);
    screen.setState({ dialog: undefined, autoEditOffer: undefined, autoEditRun: {} });
    try {
      const { plan, summary, notes, dataSource } = await desktop().autoEdit(document.clip.id, options);
      if (!this.isOpen) return;
      const before = document.state;
      const segments = playable(plan.segments, document.clip);
      const lost = document.applyPlan({ ...plan, segments });
      const budget = notes.find(({ kind }) => kind === "over-budget")?.text;
      const autoEditOffer = {
        summary: lost ? `${summary} · ${lost}` : summary,
        ...{ budget, before, applied: document.state },
      };
      screen.setState({ autoEditOffer, autoEditDataSource: dataSource });
    } catch (error) {
      if (this.isOpen) document.notify(errorMessage(error, "Auto Edit could not plan this clip."));
    } finally {
      screen.setState({ autoEditRun: undefined });
    }
  }

  keepAutoEdit(): void {
    this.screen.setState({ autoEditOffer: undefined });
  }

  /** Undoes Auto Edit's step, if it made one. It is still the newest, as the next change ends the offer. */
  revertAutoEdit(): void {
    const offer = this.screen.getState().autoEditOffer;
    if (offer && !documentsEqual(offer.before, offer.applied)) this.document.undo();
    this.keepAutoEdit();
  }
}
