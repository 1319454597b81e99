/*
 * Shows the clips picked for a merge in their order, and lets the user reorder, remove, clear or
 * merge them. The order lives in the store as a list of clip ids; dragging and the arrow buttons
 * both change it through `moveMergeSelection`, and the new selection draws the tray again.
 * `mergeTrayModel.ts` turns the ids into items, works out the summary and finds where a dragged
 * item lands. Only the id of the item being dragged is local state.
 */
import { ChevronLeft, ChevronRight, Merge, X } from "lucide-react";
import { type PointerEvent, useRef, useState } from "react";
import type { ListedClip } from "#model/clip.ts";
import { formatMergeDuration } from "#model/editing/mergeRules.ts";
import { tickerOf } from "#model/trades.ts";
import { useStill } from "../clips/useStill.ts";
import { useVelmoraStore } from "../store/index.ts";
import { Button, classes, IconButton, startDrag } from "../ui/index.ts";
import { dropIndexFor, type TrayItem, trayItems, traySummary } from "./mergeTrayModel.ts";
import "./mergeTray.css";

/** The merge order, docked below the library while clips are picked. */
export function MergeTray({ clips }: { clips: readonly ListedClip[] }) {
  const selection = useVelmoraStore((state) => state.mergeSelection);
  const inFlight = useVelmoraStore((state) => state.mergeInFlight);
  const inCloud = useVelmoraStore((state) => state.boot?.settings.cloudRenderingEnabled === true);
  // Actions are read without subscribing, as only the values above need to trigger a new render.
  const { clearMergeSelection, mergeSelectedClips } = useVelmoraStore.getState();
  const { list, dragged, drag } = useOrderDrag();
  // This return has to stay below the hooks, which React needs to run in the same order on every
  // render. It tests the selection and not the items, so the tray and its Clear button remain even
  // when none of the picked ids is found among the clips.
  if (selection.length === 0) return null;

  const items = trayItems(selection, clips);
  // A `disabledReason` both blocks the merge button and tells the user why, for example when a
  // single clip is picked.
  const { count, totalLabel, disabledReason } = traySummary(items);
  return (
    <section className="merge-tray" aria-label="Merge clips">
      <header>
        <strong>Merge order</strong>
        <span className="vl-muted vl-num">
          Drag to reorder · {count} · {totalLabel}
        </span>
      </header>
      <ol ref={list}>
        {items.map((item, index) => (
          <Part
            key={item.clip.id}
            item={item}
            index={index}
            last={index === items.length - 1}
            dragged={dragged === item.clip.id}
            onPointerDown={(event) => drag(event, item.clip.id)}
          />
        ))}
      </ol>
      <footer>
        <span className="vl-muted">
          {inCloud ? "Exports render in the cloud" : "Exports render on this PC"}
        </span>
        <Button variant="ghost" onClick={clearMergeSelection}>
          Clear
        </Button>
        <Button
          variant="primary"
          icon={<Merge />}
          busy={inFlight}
          disabledReason={disabledReason}
          onClick={() => mergeSelectedClips()}
        >
          {inFlight ? "Merging…" : `Merge ${count}`}
        </Button>
      </footer>
    </section>
  );
}

interface PartProps {
  item: TrayItem;
  index: number;
  /**
   * Switches off "later" on the final item, as index 0 switches off "earlier", so the buttons
   * never ask for a place outside the list.
   */
  last: boolean;
  dragged: boolean;
  onPointerDown: (event: PointerEvent<HTMLElement>) => void;
}

/**
 * An item that cannot be merged stays in the tray, marked, with its reason as the tooltip of the
 * whole item. The label is the tooltip of the name only when the item is fine, because the inner
 * title would otherwise cover the reason.
 */
function Part({ item: { clip, label, eligibility }, index, last, dragged, onPointerDown }: PartProps) {
  const { moveMergeSelection, removeFromMergeSelection } = useVelmoraStore.getState();
  // Without a still, the image falls back to the brand mark.
  const still = useStill(clip);
  return (
    <li
      className={classes(
        "merge-part",
        dragged && "merge-part--dragged",
        !eligibility.ok && "merge-part--out",
      )}
      title={eligibility.ok ? undefined : eligibility.reason}
      onPointerDown={onPointerDown}
    >
      <span className="merge-position vl-num">{index + 1}</span>
      <img {...(still ?? { src: "brand/velmora-mark-64.png" })} alt="" draggable={false} />
      <span className="merge-name" title={eligibility.ok ? label : undefined}>
        <strong className="vl-truncate" dir="auto">
          {label}
        </strong>
        <small className="vl-muted vl-num">{formatMergeDuration(clip.durationSeconds)}</small>
      </span>
      <IconButton
        size="small"
        label={`Move ${tickerOf(clip)} earlier`}
        disabled={index === 0}
        onClick={() => moveMergeSelection(index, index - 1)}
      >
        <ChevronLeft />
      </IconButton>
      <IconButton
        size="small"
        label={`Move ${tickerOf(clip)} later`}
        disabled={last}
        onClick={() => moveMergeSelection(index, index + 1)}
      >
        <ChevronRight />
      </IconButton>
      <IconButton
        size="small"
        label={`Remove ${tickerOf(clip)} from the merge`}
        onClick={() => removeFromMergeSelection(clip.id)}
      >
        <X />
      </IconButton>
    </li>
  );
}

/** Reorders the selection while an item is dragged; the order is stored with every step. */
function useOrderDrag() {
  const list = useRef<HTMLOListElement>(null);
  const [dragged, setDragged] = useState<string>();

  const drag = (event: PointerEvent<HTMLElement>, clipId: string) => {
    // Only the primary button starts a drag. Presses on the arrow and remove buttons bubble up to
    // the item as well and are left alone here, so that they stay clicks.
    if (event.button !== 0 || (event.target as Element).closest("button")) return;
    // The list captures the pointer, since the dragged item itself changes its place in the page.
    const order = list.current!;
    setDragged(clipId);
    startDrag(event, {
      holder: order,
      onMove({ event: { clientX: x, clientY: y } }) {
        // Read from the store on every move, because an earlier step of the same drag may have
        // changed the order since the drag began.
        const { mergeSelection, moveMergeSelection } = useVelmoraStore.getState();
        // Measured anew each time, as every reorder puts other items in these places. The boxes
        // are in viewport coordinates, like `clientX` and `clientY`.
        const boxes = [...order.children].map((child) => child.getBoundingClientRect());
        const [from, to] = [mergeSelection.indexOf(clipId), dropIndexFor({ x, y }, boxes)];
        // Once the item has reached the place under the pointer, both indexes are equal and
        // further small moves write nothing.
        if (from !== to) moveMergeSelection(from, to);
      },
      // Only the highlight is cleared: the order is already stored, so there is nothing to commit.
      onEnd: () => setDragged(undefined),
    });
  };
  return { list, dragged, drag };
}
