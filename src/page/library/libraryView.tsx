/*
 * Takes the loaded clips from the store and shows either the empty page or a toolbar, a windowed
 * list and the merge tray. The search text lives in this view, while the choice of grid or rows is
 * kept in the settings. Filtering affects only the list: the tray gets all loaded clips, so a
 * picked clip stays in it when the search hides its card.
 */
import { LayoutGrid, Rows3, SearchX } from "lucide-react";
import { useMemo, useState } from "react";
import type { ListedClip } from "#model/clip.ts";
import { ClipCard, ClipRow } from "../clips/clipCard.tsx";
import { EmptyClips } from "../clips/emptyClips.tsx";
import { countClips, findClips } from "../logic/clipFacts.ts";
import { useSettings, useVelmoraStore } from "../store/index.ts";
import { Button, EmptyState, Page, SearchField, Segmented, Windowed } from "../ui/index.ts";
import { MergeTray } from "./mergeTray.tsx";
import "./library.css";

/**
 * One shared array, so that the selector returns the same reference each time while there is no
 * boot data. A literal `[]` in the selector would look like a changed value on every run.
 */
const NO_CLIPS: ListedClip[] = [];

/** Every recorded trade, newest first. */
export function LibraryView() {
  const clips = useVelmoraStore((state) => state.boot?.clips ?? NO_CLIPS);
  return (
    <Page
      eyebrow="Your library"
      title="Clip library"
      description="Your recordings and synced clips, newest first. Open a clip to edit it. Recordings from another device download automatically when opened and export through cloud rendering."
    >
      {clips.length === 0 ? <EmptyClips /> : <Clips clips={clips} />}
    </Page>
  );
}

function Clips({ clips }: { clips: readonly ListedClip[] }) {
  const [search, setSearch] = useState("");
  const { settings, change } = useSettings();
  // Until the settings are there, the grid is shown.
  const viewMode = settings?.libraryViewMode ?? "grid";
  const rows = viewMode === "rows";
  // Typing or a new clip list filters again; switching between grid and rows reuses the result.
  const found = useMemo(() => findClips(clips, search), [clips, search]);
  const olderClips = useVelmoraStore((state) => state.boot?.olderClips ?? 0);
  // Counts the clips still being read too: with 200 loaded, 50 older and 12 found, the toolbar
  // says "12 of 250 clips".
  const total = countClips(clips.length + olderClips);
  // Both candidates are components defined at module level, so the type stays the same between
  // renders and changes only with the view mode.
  const Clip = rows ? ClipRow : ClipCard;

  // The "no match" message waits until `olderClips` is 0, since a clip that is still to be read
  // might match the search.
  return (
    <>
      <div className="library-toolbar vl-sticky-head" data-tour="library-controls">
        <SearchField
          label="Search clips by ticker"
          placeholder="Search ticker…"
          value={search}
          onChange={setSearch}
        />
        <Segmented<"grid" | "rows">
          label="Library layout"
          value={viewMode}
          options={[
            { value: "grid", label: "Grid view", icon: <LayoutGrid /> },
            { value: "rows", label: "Rows view", icon: <Rows3 /> },
          ]}
          onChange={(libraryViewMode) => change({ libraryViewMode })}
        />
        <span className="library-count vl-num vl-muted" role="status">
          {found.length} of {total}
          {olderClips > 0 && " · still reading older ones…"}
        </span>
      </div>
      <Windowed
        className={rows ? "library-rows" : "library-grid"}
        label="Clips"
        tour="library-clips"
        items={found}
        itemKey={(clip) => clip.id}
        search={search}
      >
        {(clip) => <Clip clip={clip} mergeable />}
      </Windowed>
      {found.length === 0 && olderClips === 0 && (
        <EmptyState
          icon={<SearchX />}
          title={`No clip matches “${search.trim()}”`}
          action={<Button onClick={() => setSearch("")}>Clear search</Button>}
        >
          Only tickers Velmora actually recorded are searchable. Clear the search to see all {total}.
        </EmptyState>
      )}
      <MergeTray clips={clips} />
    </>
  );
}
