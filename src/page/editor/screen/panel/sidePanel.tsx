import { Info, Layers, SlidersHorizontal } from "lucide-react";
import { useState } from "react";
import { PillTabs, tabPanelProps } from "../../../ui/index.ts";
import { ElementsTab } from "./elementsTab.tsx";
import { InformationTab } from "./informationTab.tsx";
import { SettingsTab } from "./settingsTab.tsx";
import "./panel.css";

const TABS = [
  { id: "elements", label: "Elements", icon: <Layers /> },
  { id: "settings", label: "Settings", icon: <SlidersHorizontal /> },
  { id: "information", label: "Information", icon: <Info />, tour: "editor-information" },
] as const;
const BODIES = { elements: <ElementsTab />, settings: <SettingsTab />, information: <InformationTab /> };

export function SidePanel() {
  const [tab, setTab] = useState<keyof typeof BODIES>("elements");
  return (
    <div className="ce-panel">
      <PillTabs
        label="Editor panel"
        idPrefix="ce"
        density="shared"
        tabs={TABS}
        active={tab}
        onSelect={setTab}
        leavesFocus
      />
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll a tab without controls */}
      <div key={tab} className="ce-panel-body" tabIndex={0} {...tabPanelProps("ce", tab, tab)}>
        {BODIES[tab]}
      </div>
    </div>
  );
}
