/*
 * Draws one toggle button per entry of `templateDetails`, each with a preview of how that strategy
 * frames a chart. The chosen strategy comes in as a prop, and a click only writes
 * `defaultTemplate` to the settings, so the pressed state moves when the parent passes the new
 * value down. Nothing is held in local state. A given layout changes the wording, not which
 * strategies can be picked.
 */
import { Check } from "lucide-react";
import type { ClipTemplate } from "#model/clip.ts";
import type { ClipLayout } from "#model/layouts/layout.ts";
import { templateDetails } from "../../logic/templates.ts";
import { useVelmoraStore } from "../../store/index.ts";
import { Alert, Badge } from "../../ui/index.ts";
import { TemplatePreview } from "./templatePreview.tsx";
import "./strategies.css";

interface StrategyCardsProps {
  /**
   * Compared with each entry's id, this one value decides the pressed state, the preview's mark,
   * the tick and the caption.
   */
  chosen: ClipTemplate;
  /** The layout that finished trades are exported through, if any. The strategy does not shape those exports. */
  layout: ClipLayout | undefined;
}

/** How a trade's footage is framed without a layout: the four strategies, each shown on an abstract chart. */
export function StrategyCards({ chosen, layout }: StrategyCardsProps) {
  const updateSettings = useVelmoraStore((state) => state.updateSettings);
  // The caption has three cases: a card that is not chosen says "Make default"; the chosen one
  // says "Default strategy", or "Default without a layout" while a layout is set, because finished
  // trades then go through that layout.
  return (
    <div className="layouts">
      <p className="vl-muted">
        Editing strategies are not colour themes and not layouts: each one decides the shape of the video and
        how much of the chart it shows. The cut is the clip's own. These previews are no real trades.
      </p>
      {layout && (
        <Alert tone="info" title={`Finished trades export themselves through “${layout.name}”.`}>
          The strategy chosen here shapes the exports that use no layout.
        </Alert>
      )}
      <div className="strategies">
        {templateDetails.map(({ id, label, eyebrow, description, format }) => (
          <button
            key={id}
            type="button"
            className="strategy"
            aria-pressed={id === chosen}
            onClick={() => updateSettings({ defaultTemplate: id })}
          >
            <TemplatePreview template={id} active={id === chosen} />
            <span className="strategy-line">
              <span className="vl-eyebrow">{eyebrow}</span>
              <Badge tone="outline">{format}</Badge>
            </span>
            <strong>{label}</strong>
            <span className="vl-muted">{description}</span>
            <span className="strategy-state">
              {id === chosen && <Check aria-hidden />}
              {id !== chosen ? "Make default" : layout ? "Default without a layout" : "Default strategy"}
            </span>
          </button>
        ))}
      </div>
    </div>
  );
}
