/*
 * Lists the console's tabs in the sidebar for staff, and nothing for others. A click sets the tab
 * in the console's store and the view in the app's store; a row is marked as current only when
 * both agree.
 */
import { ChevronRight, Terminal } from "lucide-react";
import { useState } from "react";
import { useVelmoraStore } from "../store/index.ts";
import { useDeveloperStore } from "./developerStore.ts";
import { useIsStaff } from "./staffCommands.ts";
import { DEVELOPER_TAB_LIST } from "./tabList.ts";
import "./developerNav.css";

const ROWS_ID = "sidebar-developer-rows";

/** The sidebar's rows for staff, one for each tab of the console. */
export function DeveloperNav() {
  const [open, setOpen] = useState(true);
  const shown = useVelmoraStore((state) => state.view === "developer");
  const tab = useDeveloperStore((state) => state.tab);
  // The hooks above must run on every render, so this return comes after them.
  if (!useIsStaff()) return null;

  return (
    <div className="developer-nav">
      <button
        type="button"
        className="nav-row"
        aria-expanded={open}
        aria-controls={ROWS_ID}
        onClick={() => setOpen(!open)}
      >
        <ChevronRight />
        Developer
      </button>
      <div id={ROWS_ID} hidden={!open}>
        {DEVELOPER_TAB_LIST.map(({ id, label }) => (
          <button
            key={id}
            type="button"
            className="nav-row"
            aria-current={shown && tab === id ? "page" : undefined}
            onClick={() => {
              // The tab is set first, so the console opens on it and not on the one shown before.
              useDeveloperStore.getState().setTab(id);
              useVelmoraStore.getState().setView("developer");
            }}
          >
            <Terminal />
            {label}
          </button>
        ))}
      </div>
    </div>
  );
}
