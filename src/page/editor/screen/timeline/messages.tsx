/*
 * Draws the messages that accompany the timeline: one line for problems, a request to look at a
 * clip, and an offer to keep or revert an automatic edit. Each component reads its own condition
 * from the edit, document, clip or screen state and sends the user's answer back through the
 * document, the store or the editor. Without their condition the two offers render nothing, while
 * the problem line leaves its empty container in place.
 */
import { Eye, Sparkles, TriangleAlert, X } from "lucide-react";
import { hasMedia } from "#model/clip.ts";
import { layoutIdOfFile } from "#model/exporting/exportFreshness.ts";
import { LOOK_FIRST, useVelmoraStore } from "../../../store/index.ts";
import { Button, classes, IconButton } from "../../../ui/index.ts";
import { validatePlan } from "../../model/plan.ts";
import { useClip, useDocument, useEdit, useEditor, useScreen, useSelectedLayout } from "../context.ts";

/** One line for what is wrong. What keeps the edit from being saved or exported comes before a passing notice. */
export function ProblemLine() {
  // The alert container is rendered even without a text, because screen readers announce a change
  // inside a live region more reliably than a region that appears together with its text.
  const { document } = useEditor();
  const segments = useEdit((state) => state.segments);
  const duration = useEdit((state) => state.sourceDurationSeconds);
  const saveError = useDocument((state) => state.saveError);
  const notice = useDocument((state) => state.notice);
  // Compares with undefined so that a chosen id still counts when its layout can't be found; that
  // difference is what reveals a missing layout.
  const wantsLayout = useEdit((state) => state.selectedLayoutId !== undefined);
  const layout = useSelectedLayout();
  const missingLayout =
    wantsLayout && !layout
      ? "The selected layout no longer exists. Choose another layout or Original composition from Layouts."
      : undefined;
  // A merged clip has no plan until its parts are joined. Meanwhile the stage says what it waits for.
  const planned = useDocument(({ clip }) => hasMedia(clip));
  const planProblem = planned ? validatePlan(segments, duration) : undefined;
  // Only the first message that is present gets shown. With both a plan problem and a save error,
  // the plan problem wins and has no Dismiss button, since it is worked out from the segments on
  // each render and lasts until they change.
  const text = planProblem ?? saveError ?? missingLayout ?? notice;
  return (
    <div role="alert" className="ce-problem">
      {text && (
        <p className={classes((planProblem ?? saveError) && "ce-warning")}>
          <TriangleAlert />
          <span>{text}</span>
          {!planProblem && (
            <IconButton label="Dismiss" size="small" onClick={() => document.notify(undefined)}>
              <X />
            </IconButton>
          )}
        </p>
      )}
    </div>
  );
}

export function LookFirst() {
  const clip = useClip();
  // Turns undefined into null, because the strict comparison with layoutIdOfFile below would treat
  // the two as different layouts.
  const onStage = useEdit((state) => state.selectedLayoutId) ?? null;
  if (!clip.awaitsLook) return null;
  // Needs a last export: without one there is no file whose layout could differ from the one on
  // the stage.
  const isInOtherLayout = clip.lastExport && layoutIdOfFile(clip) !== onStage;
  return (
    <div className="ce-offer ce-offer--warning" role="status">
      <Eye />
      <div>
        <p>
          <strong>{LOOK_FIRST.title}.</strong> {LOOK_FIRST.message}
          {isInOtherLayout && " It is not in the layout that you see here: open it from the clip's folder."}
        </p>
      </div>
      <Button size="small" onClick={() => useVelmoraStore.getState().noteLook(clip.id)}>
        I have looked
      </Button>
    </div>
  );
}

/**
 * The offer lives in the screen state, not in the edit. Its budget warning is optional and stands
 * above the summary.
 */
export function AutoEditOffer() {
  const editor = useEditor();
  const offer = useScreen((state) => state.autoEditOffer);
  if (!offer) return null;
  return (
    <div className="ce-offer" role="status">
      <Sparkles />
      <div>
        {offer.budget && <p className="ce-warning">{offer.budget}</p>}
        <p>{offer.summary}</p>
      </div>
      <Button size="small" variant="ghost" onClick={() => editor.revertAutoEdit()}>
        Revert
      </Button>
      <Button size="small" onClick={() => editor.keepAutoEdit()}>
        Keep
      </Button>
    </div>
  );
}
