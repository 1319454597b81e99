/*
 * Lists the console's tabs and derives the tab types from that list, so that an id is written once
 * and the live tabs are tied to the streams they follow.
 */
import type { DeveloperLiveStream } from "#contract/account/staff.ts";

export const DEVELOPER_TAB_LIST = [
  { id: "overview", label: "Overview" },
  { id: "accounts", label: "Accounts" },
  { id: "revenue", label: "Revenue" },
  { id: "clips", label: "Clips posted" },
  { id: "storage", label: "Storage" },
  { id: "events", label: "Events" },
  { id: "utm", label: "UTM" },
  { id: "errors", label: "Errors" },
  { id: "email", label: "Email" },
  { id: "live-activity", label: "Live activity" },
  { id: "live-audit", label: "Live audit" },
] as const;
export type DeveloperTab = (typeof DEVELOPER_TAB_LIST)[number]["id"];

export type LiveTab = Extract<DeveloperTab, `live-${string}`>;

/**
 * A tab added with an id that starts with "live-" fails to compile until its streams are given
 * here.
 */
export const DEVELOPER_LIVE_TAB_STREAMS: Record<LiveTab, DeveloperLiveStream[]> = {
  "live-activity": ["activity", "accounts", "errors"],
  "live-audit": ["audit", "billing", "email"],
};
