import { create } from "zustand";
import type { AccountEvent } from "#contract/account/results.ts";
import type {
  DeveloperLiveEvent,
  DeveloperLiveStatus,
  DeveloperLiveStream,
} from "#contract/account/staff.ts";
import { sendStaffCommand } from "../staffCommands.ts";

const LIVE_BUFFER_LIMIT = 2_000;

export interface LiveFilter {
  stream: DeveloperLiveStream | "all";
  text: string;
}

interface LiveState extends DeveloperLiveStatus {
  /** Replaced by a new list whenever a subscription begins or ends. By that the answer to an older request is known. */
  streams: DeveloperLiveStream[];
  /** Newest first. */
  events: DeveloperLiveEvent[];
  paused: boolean;
  missedWhilePaused: number;
  filter: LiveFilter;

  subscribeLive(streams: DeveloperLiveStream[]): Promise<void>;
  unsubscribeLive(): Promise<void>;
  setLivePaused(paused: boolean): void;
  setLiveFilter(patch: Partial<LiveFilter>): void;
  clearLive(): void;
  applyEvent(event: AccountEvent): void;
}

/** A store of its own, so that hundreds of events a second wake nothing but the live view. */
export const useLiveStore = create<LiveState>((set, get) => ({
  state: "idle",
  detail: null,
  streams: [],
  events: [],
  paused: false,
  missedWhilePaused: 0,
  filter: { stream: "all", text: "" },

  async subscribeLive([...streams]) {
    set({ streams, state: "connecting", detail: null });
    const reply = await sendStaffCommand<DeveloperLiveStatus>({ type: "developer.live.subscribe", streams });
    if (get().streams !== streams) return;
    if (reply.ok) set({ state: reply.payload.state ?? "connecting", detail: reply.payload.detail ?? null });
    else set({ state: "error", detail: reply.message });
  },
  async unsubscribeLive() {
    const streams: DeveloperLiveStream[] = [];
    set({ streams });
    await sendStaffCommand({ type: "developer.live.unsubscribe" });
    if (get().streams === streams) set({ state: "closed", detail: null });
  },
  setLivePaused: (paused) => set(paused ? { paused } : { paused, missedWhilePaused: 0 }),
  setLiveFilter: (patch) => set({ filter: { ...get().filter, ...patch } }),
  clearLive: () => set({ events: [], missedWhilePaused: 0 }),
  applyEvent(event) {
    if (event.type === "developer-live-state") set(event.payload);
    const { streams, events, paused, missedWhilePaused } = get();
    // Events of streams that were watched before may still be on their way.
    if (event.type !== "developer-live" || !streams.includes(event.payload.stream)) return;
    if (paused) set({ missedWhilePaused: missedWhilePaused + 1 });
    else set({ events: [event.payload].concat(events.slice(0, LIVE_BUFFER_LIMIT - 1)) });
  },
}));

export const connectDeveloperEvents = (): (() => void) =>
  window.velmoraAccount?.onAccountEvent(useLiveStore.getState().applyEvent) ?? (() => {});
