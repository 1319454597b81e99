import type { KeyboardEvent, ReactNode } from "react";
import { classes } from "../classes.ts";
import "./pillTabs.css";

interface PillTab<Id extends string = string> {
  id: Id;
  label: string;
  /** A glyph before the label, which is then the tooltip, too. */
  icon?: ReactNode;
  count?: number;
  /** The step of a guided tour that points at this tab. */
  tour?: string;
}

export interface PillTabsProps<Id extends string> {
  tabs: readonly PillTab<Id>[];
  active: Id;
  onSelect: (id: Id) => void;
  /** Begins the ids of the tabs, and of the panels that the caller draws for them with `tabPanelProps`. */
  idPrefix: string;
  label: string;
  /** "compact" for a long row, "shared" for tabs that together take the whole width. */
  density?: "compact" | "shared";
  /** A click leaves the focus where it was, so that the arrow keys still work for the screen. */
  leavesFocus?: true;
}

export function PillTabs<Id extends string>({
  tabs,
  active,
  onSelect,
  idPrefix,
  label,
  density,
  leavesFocus,
}: PillTabsProps<Id>) {
  const onKeyDown = (event: KeyboardEvent<HTMLButtonElement>, position: number) => {
    const last = tabs.length - 1;
    const next = {
      ArrowRight: position === last ? 0 : position + 1,
      ArrowLeft: position === 0 ? last : position - 1,
      Home: 0,
      End: last,
    }[event.key];
    if (next === undefined) return;
    event.preventDefault();
    const tab = tabs[next]!;
    onSelect(tab.id);
    document.getElementById(`${idPrefix}-tab-${tab.id}`)?.focus();
  };

  return (
    <div className={classes("vl-tabs", density && `vl-tabs--${density}`)} role="tablist" aria-label={label}>
      {tabs.map((tab, position) => (
        <button
          key={tab.id}
          type="button"
          role="tab"
          id={`${idPrefix}-tab-${tab.id}`}
          aria-controls={`${idPrefix}-panel-${tab.id}`}
          aria-selected={tab.id === active}
          tabIndex={tab.id === active ? 0 : -1}
          className="vl-tab"
          title={tab.icon ? tab.label : undefined}
          data-tour={tab.tour}
          onMouseDown={(event) => leavesFocus && event.preventDefault()}
          onClick={() => onSelect(tab.id)}
          onKeyDown={(event) => onKeyDown(event, position)}
        >
          {tab.icon}
          {tab.label} {tab.count !== undefined && <span className="vl-tab-count vl-num">{tab.count}</span>}
        </button>
      ))}
    </div>
  );
}

/** What the panel of a tab carries: its id, its role, its name, and whether it is hidden. */
export function tabPanelProps(idPrefix: string, id: string, active: string) {
  return {
    id: `${idPrefix}-panel-${id}`,
    role: "tabpanel",
    "aria-labelledby": `${idPrefix}-tab-${id}`,
    hidden: id !== active,
  } as const;
}
