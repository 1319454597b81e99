import { ChevronRight } from "lucide-react";
import { useMemo } from "react";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import { ClipCard } from "../clips/clipCard.tsx";
import { EmptyClips } from "../clips/emptyClips.tsx";
import { clipsSummaryLine } from "../logic/clipFacts.ts";
import { useVelmoraStore } from "../store/index.ts";
import { Button, Page } from "../ui/index.ts";
import { CaptureCard } from "./captureCard.tsx";
import { OverviewJournal } from "./journal/overviewJournal.tsx";
import { OndrelPromo } from "./ondrelPromo.tsx";
import "./home.css";

const RECENT_CLIPS = 3;

/** Is capture healthy, what were the latest clips, how is the trading going. */
export function HomeView() {
  const boot = useVelmoraStore((state) => state.boot);
  const isReading = (boot?.olderClips ?? 0) > 0;
  // Drawn with the newest clips and then with all: for each part that arrives, the charts would hold up every press.
  // biome-ignore lint/correctness/useExhaustiveDependencies: until all are here, others change nothing
  const counted = useMemo(() => boot?.clips ?? [], [isReading || boot?.clips]);
  if (!boot) return null;
  return (
    <Page title="Overview">
      <div className="home-top">
        <CaptureCard boot={boot} />
        <OndrelPromo />
      </div>
      <RecentClips {...boot} />
      <OverviewJournal clips={counted} isReading={isReading} />
    </Page>
  );
}

function RecentClips({ clips, olderClips }: Pick<DesktopBootstrap, "clips" | "olderClips">) {
  const setView = useVelmoraStore((state) => state.setView);
  return (
    <section className="home-recent" data-tour="overview-recent">
      <header>
        <div>
          <h2>Recent clips</h2>
          <p className="vl-muted">
            {olderClips > 0 ? "Still reading your older clips…" : clipsSummaryLine(clips)}
          </p>
        </div>
        <Button variant="ghost" className="home-all-clips" onClick={() => setView("library")}>
          Open clip library
          <ChevronRight />
        </Button>
      </header>
      {clips.length === 0 ? (
        <div className="home-no-clips">
          <EmptyClips />
        </div>
      ) : (
        <div className="home-clips">
          {clips.slice(0, RECENT_CLIPS).map((clip) => (
            <ClipCard key={clip.id} clip={clip} />
          ))}
        </div>
      )}
    </section>
  );
}
