/*
 * Renders a labelled row of buttons that switch the console to another tab through the shared
 * store, followed by optional text.
 */
import { ArrowRight } from "lucide-react";
import type { ReactNode } from "react";
import { Button } from "../../ui/index.ts";
import { useDeveloperStore } from "../developerStore.ts";
import { DEVELOPER_TAB_LIST, type DeveloperTab } from "../tabList.ts";

interface TabLinksProps {
  label: string;
  tabs: DeveloperTab[];
  primary?: DeveloperTab;
  children?: ReactNode;
}

/**
 * The buttons follow the order of DEVELOPER_TAB_LIST, not that of the tabs prop. An id that is
 * absent from the list gets no button.
 */
export function TabLinks({ label, tabs, primary, children }: TabLinksProps) {
  const setTab = useDeveloperStore((state) => state.setTab);
  return (
    <nav className="console-row console-note" aria-label={label}>
      {DEVELOPER_TAB_LIST.filter(({ id }) => tabs.includes(id)).map(({ id, label }) => (
        <Button
          key={id}
          size="small"
          variant={id === primary ? "primary" : "secondary"}
          onClick={() => setTab(id)}
        >
          {label}
          <ArrowRight />
        </Button>
      ))}
      {children}
    </nav>
  );
}
