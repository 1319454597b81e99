/*
 * Draws the side column: the brand button, the navigation and a foot with the recording lamp, the
 * account and the privacy line. A click writes the chosen view to the shared store, and the rows
 * read their highlight back from it, so nothing here keeps state of its own. The badges are worked
 * out in `Sidebar` and handed down by view id.
 */
import {
  Cloud,
  LayoutDashboard,
  LayoutTemplate,
  Library,
  type LucideIcon,
  MonitorUp,
  Settings,
  ShieldCheck,
  User,
} from "lucide-react";
import type { ReactNode } from "react";
import { AccountRail } from "../account/accountRail.tsx";
import { DeveloperNav } from "../console/index.ts";
import {
  type AppView,
  isCaptureActive,
  useAccountStore,
  useSendsFootage,
  useVelmoraStore,
  VIEW_NAMES,
} from "../store/index.ts";
import { Badge, Tooltip } from "../ui/index.ts";
import "./sidebar.css";

/**
 * The order here is the order on screen. The label comes from `VIEW_NAMES`, so an entry needs only
 * its id and icon.
 */
const navItems: { id: AppView; icon: LucideIcon }[] = [
  { id: "home", icon: LayoutDashboard },
  { id: "library", icon: Library },
  { id: "cloud-rendering", icon: Cloud },
  { id: "capture", icon: MonitorUp },
  { id: "profile", icon: User },
  { id: "templates", icon: LayoutTemplate },
  { id: "settings", icon: Settings },
];

/**
 * Shown under both wordings of the privacy line, so it has to hold whether or not footage is sent.
 */
const PRIVACY_DETAIL =
  "Video is captured and saved on this computer. Account checks and signed-in trade and export activity are recorded online, including observed trade facts and the delivery IP. Video uploads follow your cloud sync, cloud rendering and posting choices. Open Settings → Account for details.";

export function Sidebar() {
  const setView = useVelmoraStore((state) => state.setView);
  const active = useVelmoraStore((state) => isCaptureActive(state.boot));
  // Adds the older clips that are counted but not in the `clips` list: 40 listed and 25 older give
  // 65. Before boot it is 0.
  const clips = useVelmoraStore(({ boot }) => (boot ? boot.clips.length + boot.olderClips : 0));
  const unseen = useVelmoraStore((state) => state.unseenClipIds.length);
  const exitLocalOnly = useAccountStore((state) => state.exitLocalOnly);

  // New clips go before the total: 3 unseen of 65 show "3 new", none unseen shows 65, and an empty
  // library shows no badge. The comparisons with 0 matter, since React draws nothing for `false`
  // but would print a bare 0.
  const badges: Partial<Record<AppView, ReactNode>> = {
    home: active && <span className="vl-dot vl-dot--ready" aria-hidden />,
    library:
      unseen > 0 ? (
        <Badge tone="info">{unseen} new</Badge>
      ) : (
        clips > 0 && (
          <Badge>
            <span className="vl-num">{clips}</span>
          </Badge>
        )
      ),
  };

  return (
    <aside className="sidebar">
      <button type="button" className="brand" onClick={() => setView("home")}>
        <img src="./brand/velmora-mark-64.png" width={20} height={20} alt="Velmora" />
        <span aria-hidden>Velmora</span>
      </button>

      <nav className="sidebar-nav" aria-label="Main navigation">
        <h2>Workspace</h2>
        {navItems.map(({ id, icon: Icon }) => (
          <NavRow key={id} view={id} icon={<Icon />} badge={badges[id]} />
        ))}
        <DeveloperNav />
      </nav>

      <div className="sidebar-foot">
        {/* Above the card, whose buttons would move otherwise. */}
        {active && (
          <p className="recording-lamp" role="status">
            <span className="vl-dot vl-dot--error vl-dot--pulse" />
            Recording
          </p>
        )}
        <AccountRail onSignIn={exitLocalOnly} />
        <PrivacyLine />
      </div>
    </aside>
  );
}

function PrivacyLine() {
  // "Stays on this computer" would be untrue once footage is sent, so the line then speaks only of
  // where it is recorded.
  const sendsFootage = useSendsFootage();
  return (
    <Tooltip text={PRIVACY_DETAIL}>
      <p className="privacy-line">
        <ShieldCheck aria-hidden />
        {sendsFootage ? "Recorded on this computer" : "Recording stays on this computer"}
      </p>
    </Tooltip>
  );
}

interface NavRowProps {
  view: AppView;
  icon: ReactNode;
  badge?: ReactNode;
}

function NavRow({ view, icon, badge }: NavRowProps) {
  // The ids in `navItems` differ, so at most one of those rows is current. The others pass
  // undefined, and React then leaves `aria-current` out.
  const current = useVelmoraStore((state) => state.view === view);
  const setView = useVelmoraStore((state) => state.setView);
  return (
    <button
      type="button"
      className="nav-row"
      aria-current={current ? "page" : undefined}
      onClick={() => setView(view)}
    >
      {icon}
      <span className="nav-label vl-truncate">{VIEW_NAMES[view]}</span>
      {badge}
    </button>
  );
}
