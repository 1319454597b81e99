/*
 * Shows the live events of a tab's streams, with controls to pause, clear, filter and reconnect.
 * Opening a tab empties the list and subscribes; leaving it unsubscribes. Events land in the live
 * store, from which `useGatheredFrames` takes them over in batches, and `FrameList` filters and
 * draws them. The connection state, the pause and the filter are read from the store directly, so
 * they show without that delay.
 */
import { Pause, Play, RotateCw } from "lucide-react";
import { memo, useEffect, useState } from "react";
import type { DeveloperLiveEvent, DeveloperLiveStatus } from "#contract/account/staff.ts";
import { Alert, type BadgeTone, Button, Field, Select, useNow, Windowed } from "../../ui/index.ts";
import { showRecord } from "../developerStore.ts";
import { formatCount, frameClock, humanLabel } from "../formats.ts";
import { DEVELOPER_LIVE_TAB_STREAMS, type LiveTab } from "../tabList.ts";
import { Chip } from "../widgets/chip.tsx";
import { labelledOptions } from "../widgets/filterFields.tsx";
import { LineField } from "../widgets/formFields.tsx";
import { eventsPerMinute, filterLiveEvents } from "./frames.ts";
import { useLiveStore } from "./liveStore.ts";
import "./live.css";

/**
 * A limit on the rows drawn, not on the events held.
 */
const LIVE_VISIBLE_ROWS = 500;
const GATHER_MS = 50;

/**
 * `idle` and `error` share a label and differ in tone. The button to reconnect appears for `error`
 * and `closed`.
 */
const STATE_CHIPS: Record<DeveloperLiveStatus["state"], [label: string, tone: BadgeTone]> = {
  idle: ["Not connected", "neutral"],
  connecting: ["Connecting", "warning"],
  open: ["Live", "success"],
  reconnecting: ["Reconnecting", "warning"],
  closed: ["Closed", "neutral"],
  error: ["Not connected", "destructive"],
};

/**
 * Taken out once, which works because the store never replaces its actions.
 */
const { subscribeLive, unsubscribeLive, clearLive, setLivePaused, setLiveFilter } = useLiveStore.getState();

export function LiveView({ tab }: { tab: LiveTab }) {
  // The effect below depends on this list by identity. It has to be the same array on each render
  // of a tab, or every render would subscribe anew.
  const streams = DEVELOPER_LIVE_TAB_STREAMS[tab];
  // Each field is selected by itself, so that an arriving event doesn't redraw the view through
  // these.
  const state = useLiveStore((live) => live.state);
  const detail = useLiveStore((live) => live.detail);
  const paused = useLiveStore((live) => live.paused);
  const filter = useLiveStore((live) => live.filter);
  // Called before the effect that clears and subscribes. Effects run in order, so the gathering is
  // already listening when `clearLive` changes the store.
  const { events, missedWhilePaused } = useGatheredFrames();
  const [label, tone] = STATE_CHIPS[state];
  // A stream chosen on the other live tab still narrows the list, so it stays in sight.
  const choices = new Set(["all", ...streams, filter.stream] as const);

  // On a change of tab React first runs the cleanup for the old streams, then this. The list is
  // cleared before subscribing so that events of the other tab don't stay in it. Late replies to
  // the older request are told apart in the store.
  useEffect(() => {
    clearLive();
    void subscribeLive(streams);
    return () => void unsubscribeLive();
  }, [streams]);

  return (
    <>
      <div className="console-row">
        <span role="status">
          <Chip tone={tone}>{label}</Chip>
        </span>
        <Rate events={events} />
        <span className="console-note console-grow">Watching {streams.join(", ")}</span>
        {(state === "error" || state === "closed") && (
          <Button icon={<RotateCw />} onClick={() => subscribeLive(streams)}>
            Reconnect
          </Button>
        )}
        <Button
          icon={paused ? <Play /> : <Pause />}
          aria-pressed={paused}
          onClick={() => setLivePaused(!paused)}
        >
          {paused ? "Resume" : "Pause"}
        </Button>
        <Button disabled={events.length === 0} onClick={clearLive}>
          Clear
        </Button>
      </div>
      {detail && <Alert tone="error">{detail}</Alert>}
      {paused && missedWhilePaused > 0 && (
        <Alert tone="warning">
          {formatCount(missedWhilePaused)} arrived while paused. They are not kept: resume to watch from now.
        </Alert>
      )}
      <div className="feed-filter">
        <Field label="Stream">
          {(id) => (
            <Select
              id={id}
              value={filter.stream}
              options={labelledOptions([...choices], humanLabel)}
              onChange={(stream) => setLiveFilter({ stream })}
            />
          )}
        </Field>
        <LineField
          label="Contains"
          placeholder="Summary, kind or account"
          value={filter.text}
          onChange={(text) => setLiveFilter({ text })}
        />
      </div>
      <FrameList events={events} />
      {events.length > LIVE_VISIBLE_ROWS && (
        <p className="console-note">
          Showing the newest {formatCount(LIVE_VISIBLE_ROWS)} of {formatCount(events.length)} held frames.
        </p>
      )}
    </>
  );
}

/** Events can come far faster than anyone reads them, so those of a moment are drawn together. */
function useGatheredFrames() {
  // Starts empty and is filled by the first change of the store after mounting.
  const [frames, setFrames] = useState({ events: [] as DeveloperLiveEvent[], missedWhilePaused: 0 });
  useEffect(() => {
    let timer = 0;
    const stop = useLiveStore.subscribe(() => {
      // The first change starts the timer, and those of the next 50 ms find it running and add
      // nothing. 0 stands for no timer, as real ids are positive. When it fires, the state of that
      // moment is taken, so nothing in between is lost.
      timer ||= window.setTimeout(() => {
        timer = 0;
        setFrames(useLiveStore.getState());
      }, GATHER_MS);
    });
    // Without clearing the timer, a pending one would still set state after the view has gone.
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, []);
  return frames;
}

function Rate({ events }: { events: DeveloperLiveEvent[] }) {
  // Counts all held events, whatever the filter. The rate can't exceed the number held, so the
  // store's buffer limit caps it too.
  const rate = eventsPerMinute(events, useNow(1000));
  return (
    <span className="vl-num">
      {formatCount(rate)} per minute, {formatCount(events.length)} held
    </span>
  );
}

/**
 * Drawn again when the list is replaced or the filter changes, but not for other changes of the
 * view, such as a new connection state.
 */
const FrameList = memo(({ events }: { events: DeveloperLiveEvent[] }) => {
  const filter = useLiveStore((live) => live.filter);
  // Filtered before it is cut, so a match older than the newest 500 events is still found.
  const shown = filterLiveEvents(events, filter).slice(0, LIVE_VISIBLE_ROWS);
  if (shown.length === 0) {
    return (
      <p className="console-box console-empty console-grow">
        {events.length === 0 ? "Nothing has come through yet." : "No held frame matches this filter."}
      </p>
    );
  }
  return (
    <div className="console-box feed">
      <Windowed items={shown} itemKey={serialOf} className="feed-frames" label="Live events">
        {(event) => <FrameRow event={event} />}
      </Windowed>
    </div>
  );
});

/**
 * Keyed by the event object itself. The map is weak, so a number goes with its event once the
 * buffer has dropped it.
 */
const serials = new WeakMap<DeveloperLiveEvent, number>();
let lastSerial = 0;

/** Numbers the events for React's keys. The service's ids can repeat, across streams and after a reconnection. */
function serialOf(event: DeveloperLiveEvent) {
  // An event keeps its number for as long as it is held, so rows keep their keys when newer ones
  // are put in front. The numbers go on rising after a clear.
  if (!serials.has(event)) serials.set(event, ++lastSerial);
  return String(serials.get(event));
}

/**
 * The event objects stay the same from batch to batch, so `memo` spares rows that are already
 * drawn. A press opens the full event as a record.
 */
const FrameRow = memo(({ event }: { event: DeveloperLiveEvent }) => (
  <button type="button" onClick={() => showRecord(`${event.stream}: ${event.kind}`, event)}>
    <time>{frameClock(event.at)}</time>
    <span data-stream={event.stream}>{event.stream}</span>
    <span className="vl-truncate" title={event.summary}>
      {event.summary}
    </span>
    <span className="vl-truncate">{event.kind}</span>
  </button>
));
