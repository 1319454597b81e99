import { createStore } from "zustand";
import type { ClipRecord, ClipUserEdit, ListedClip } from "#model/clip.ts";
import type { EditPlan } from "#model/editing/editSegments.ts";
import { laterThan } from "#model/laterTime.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { clipName } from "#model/trades.ts";
import { desktop } from "../../store/desktop.ts";
import { useVelmoraStore } from "../../store/index.ts";
import { toast } from "../../store/toasts.ts";
import { applyPlan, describeLostCaptions } from "../model/applyPlan.ts";
import { cameraOfDocument } from "../model/camera.ts";
import { cameraElement, type EditOperation, type EditorState } from "../model/document.ts";
import { documentsEqual } from "../model/equality.ts";
import { followRecord } from "../model/followRecord.ts";
import {
  createHistory,
  type EditorHistory,
  editorHistory,
  type HistoryAction,
  keepView,
} from "../model/history.ts";
import { setPlayheadOutput } from "../model/playhead.ts";
import { changedTo } from "../model/reconcile.ts";
import { automaticState, createEditorState, toUserEdit, withUnseenCamera } from "../model/savedEdit.ts";

const AUTOSAVE_MS = 700;
/** How often a save is tried again once the editor has been left. */
const RETRY_UNSEEN_MS = 10_000;
const ILLEGAL_PLAN = "This plan is not a legal cut, so it cannot be saved yet.";
const EDITED_ELSEWHERE = "This clip was edited on another computer. Undo brings back the edit that was here.";

export interface DocumentState {
  clip: ClipRecord;
  /** The document as the clip's record has it. */
  stored: EditorState;
  history: EditorHistory;
  saving: boolean;
  saveError?: string;
  /** The one passing message: as a rule why an operation was refused. */
  notice?: string;
}

export const isDirty = ({ history, stored }: DocumentState): boolean =>
  !documentsEqual(history.present, stored);

/** The documents on screen, and those that were left before their edit could be saved for good. */
const held = new Map<string, ClipDocument>();

/** One clip's edit with its history. Every change goes through here, and is saved soon after. */
export class ClipDocument {
  readonly store;
  private onScreen = false;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private lastSave: Promise<unknown> = Promise.resolve();
  private lastSent: ClipUserEdit | undefined;
  private stopFollowing: (() => void) | undefined;
  private followed: ListedClip | undefined;

  static of(clip: ClipRecord): ClipDocument {
    return held.get(clip.id) ?? new ClipDocument(clip);
  }

  /** Sends every request at once, before it waits for any answer: a closing window may be gone by then. */
  static async saveAll(): Promise<void> {
    await Promise.all([...held.values()].map((document) => document.saveChanges()));
  }

  private constructor(clip: ClipRecord) {
    const stored = createEditorState(clip, savedLayouts());
    const history = createHistory(stored);
    this.store = createStore<DocumentState>(() => ({ clip, stored, history, saving: false }));
  }

  get history(): EditorHistory {
    return this.store.getState().history;
  }

  get state(): EditorState {
    return this.history.present;
  }

  get clip(): ClipRecord {
    return this.store.getState().clip;
  }

  /** None when the document has none, or names one that was deleted. */
  get layout(): ClipLayout | undefined {
    return savedLayouts()?.find(({ id }) => id === this.state.selectedLayoutId);
  }

  /** After a failed save nobody knows what the core holds: it may have the edit in memory, and not on disk. */
  private get dirty(): boolean {
    const state = this.store.getState();
    return isDirty(state) || state.saveError !== undefined;
  }

  open(): void {
    this.onScreen = true;
    held.set(this.clip.id, this);
    this.stopFollowing ??= useVelmoraStore.subscribe(() => this.followRecord());
    this.followRecord();
  }

  /** Saves what is unsaved. While that fails the document stays, keeps trying, and is there when the clip is opened. */
  async close(): Promise<void> {
    this.onScreen = false;
    this.notify(undefined);
    await this.saveChanges();
    this.scheduleSave();
    const { saveError } = this.store.getState();
    if (!saveError || this.onScreen || !held.has(this.clip.id)) return;
    const kept = "Your edit is kept while Velmora stays open, and is saved as soon as it can be.";
    this.reportFailure(`Edit of ${clipName(this.clip)} not saved`, `${saveError} ${kept}`);
  }

  /** Tells why work failed that can outlast the editor: in the editor's notice while it is open, else in a toast. */
  reportFailure(title: string, message: string): void {
    if (this.onScreen) this.notify(message);
    else useVelmoraStore.setState(toast("error", title, message));
  }

  /** One undo step when the operation is accepted; its refusal becomes the notice. */
  run(operation: EditOperation): boolean {
    const { changed, state, message } = operation(this.state);
    if (changed) this.dispatch({ type: "commit", document: state });
    this.notify(message);
    return changed;
  }

  /** Moves the playhead or the selection. */
  look(operation: (state: EditorState) => EditorState): void {
    this.dispatch({ type: "replace", document: operation(this.state) });
  }

  seek(outputSeconds: number): void {
    this.look((state) => setPlayheadOutput(state, outputSeconds));
  }

  /** One move of a drag; a refusal is passed over. All moves up to `settle` are one undo step. */
  live(operation: EditOperation): void {
    const { changed, state } = operation(this.state);
    if (changed) this.dispatch({ type: "live", document: state });
  }

  settle(): void {
    this.dispatch({ type: "settle" });
  }

  undo(): void {
    this.dispatch({ type: "undo" });
  }

  redo(): void {
    this.dispatch({ type: "redo" });
  }

  /** Opens the version that was saved on another computer, as a step that Undo takes back. */
  async openCloudVersion(): Promise<void> {
    if (!(await this.flushSave())) return;
    // As in a drag, the undo step begins with what is on screen now, even if a newer record changes that meanwhile.
    this.live(changedTo);
    try {
      const clip = await desktop().ensureCloudClipSource(this.clip.id, { takeLatest: true });
      this.run((state) => changedTo(keepView(createEditorState(clip, savedLayouts()), state)));
    } finally {
      this.settle();
    }
  }

  /** Replaces the user's cut; captions, regions, the camera, shape and layout stay. Tells how many captions hardly show. */
  applyPlan(plan: Pick<EditPlan, "sourceDurationSeconds" | "segments">): string | undefined {
    this.run((state) => applyPlan(state, plan));
    return describeLostCaptions(this.state);
  }

  backToAutomatic(): void {
    const lost = this.applyPlan(automaticState(this.clip));
    this.notify(lost && `The automatic plan leaves ${lost}.`);
  }

  notify(notice: string | undefined): void {
    if (notice !== this.store.getState().notice) this.store.setState({ notice });
  }

  /** Saves at once, changed or not. */
  async save(): Promise<void> {
    if (toUserEdit(this.state)) await this.write();
    else this.notify(ILLEGAL_PLAN);
  }

  /** Saves the document if need be, and resolves to whether the stored edit is now the same. */
  async flushSave(): Promise<boolean> {
    await this.lastSave;
    if (isDirty(this.store.getState())) {
      await this.save();
      if (this.dirty && toUserEdit(this.state))
        this.notify("Save the current edit before exporting or posting it.");
    }
    return !this.dirty;
  }

  /**
   * Sends the edit on the stage to the core, and waits for no answer: whatever is asked for next is about this very edit.
   * Answers its name, null for that of a clip without an edit; undefined when the core would refuse it.
   */
  send(): string | null | undefined {
    if (!toUserEdit(this.state)) {
      this.notify(ILLEGAL_PLAN);
      return undefined;
    }
    const isStored = !this.dirty && !this.store.getState().saving && !this.unsavedCamera(this.layout);
    if (isStored) return this.clip.userEdit?.updatedAt ?? null;
    void this.write();
    return this.lastSent?.updatedAt;
  }

  /** Without a layout the stage shows the camera of a clip that was never edited, an export only once this edit is saved. */
  readonly unsavedCamera = (layout: ClipLayout | undefined): ClipUserEdit | undefined => {
    const isMissing = !layout && !this.clip.userEdit && cameraElement(this.state);
    return isMissing ? toUserEdit(this.state) : undefined;
  };

  private dispatch(action: HistoryAction): void {
    const { history: before } = this.store.getState();
    const history = editorHistory(before, action);
    if (history === before) return;
    this.store.setState({ history });
    if (!documentsEqual(before.present, history.present)) this.scheduleSave();
  }

  private async saveChanges(): Promise<void> {
    if (this.dirty || this.store.getState().saving) await this.write();
  }

  private scheduleSave(): void {
    clearTimeout(this.timer);
    const { clip, saving, saveError } = this.store.getState();
    if (saving || !held.has(clip.id)) return;
    if (this.dirty && toUserEdit(this.state)) {
      this.timer = setTimeout(
        () => void this.write(),
        saveError && !this.onScreen ? RETRY_UNSEEN_MS : AUTOSAVE_MS,
      );
      return;
    }
    if (!this.onScreen) this.letGo();
  }

  /** Undo may bring back a layout that was deleted meanwhile. The core would refuse the whole edit. */
  private dropMissingLayout(): void {
    const { selectedLayoutId: id } = this.state;
    const layouts = savedLayouts();
    if (!id || id === this.store.getState().stored.selectedLayoutId) return;
    if (!layouts || layouts.some((layout) => layout.id === id)) return;
    this.look((state) => ({ ...state, selectedLayoutId: undefined }));
    this.notify("That layout no longer exists, so this clip keeps its original composition.");
  }

  private async write(): Promise<void> {
    this.dropMissingLayout();
    const edit = toUserEdit(this.state, laterThan(this.clip.userEdit?.updatedAt, this.lastSent?.updatedAt));
    if (!edit || !held.has(this.clip.id)) return;
    clearTimeout(this.timer);
    this.store.setState({ saving: true });
    // In a merged clip a missing lane leaves the camera to the layouts. So a camera that was taken out is saved as such.
    if (this.clip.merge) edit.webcam ??= cameraOfDocument(this.state);
    this.lastSent = withUnseenCamera(edit, this.clip);
    const save = useVelmoraStore.getState().saveClipEdit(this.clip.id, this.lastSent, this.state.template);
    this.lastSave = save;
    const saveError = await save;
    if (this.lastSave !== save) return;
    this.store.setState({ saving: false, saveError });
    this.scheduleSave();
  }

  private followRecord(): void {
    const { clip: before, history: old, stored: storedBefore } = this.store.getState();
    const { editorClip, boot } = useVelmoraStore.getState();
    const open = editorClip?.id === before.id ? editorClip : undefined;
    const latest = open ?? boot?.clips.find(({ id }) => id === before.id);
    if (!latest) {
      this.letGo();
      return;
    }
    if (latest === before || latest === this.followed) return;
    this.followed = latest;
    // Once the editor is left, the page knows only what it lists of the clip.
    const { segments, pnlTimeline, levelTimeline, markers } = before;
    const clip = open ?? { ...latest, segments, pnlTimeline, levelTimeline, markers };
    const stored = createEditorState(clip, savedLayouts());
    const history = followRecord(old, before, clip, stored, documentsEqual(old.present, storedBefore));
    this.store.setState({ clip, stored, history });
    if (history.past.at(-1) === old.present) this.notify(EDITED_ELSEWHERE);
    if (history !== old || !documentsEqual(stored, storedBefore)) this.scheduleSave();
  }

  private letGo(): void {
    clearTimeout(this.timer);
    this.stopFollowing?.();
    this.stopFollowing = undefined;
    held.delete(this.clip.id);
  }
}

const savedLayouts = () => useVelmoraStore.getState().boot?.layouts;
