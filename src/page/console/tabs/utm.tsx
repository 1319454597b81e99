/*
 * Describes the campaign landings tab as one report: filters, visitor figures with a chart and
 * breakdowns, and a table with a row for each landing. ReportView receives the constant and does
 * the rest, while picking a row passes it to showRecord. Several cells turn gaps in a row into
 * words, and they keep a value that was recorded as empty apart from one that is missing.
 */
import type { LandingRow, LandingsSummary, Unchecked } from "#contract/account/staffAnswers.ts";
import { showRecord } from "../developerStore.ts";
import { joinPresent, type Maybe, NOT_RECORDED } from "../formats.ts";
import { type Report, reportTable } from "../report/report.ts";
import { ReportView } from "../report/reportView.tsx";
import { Chip } from "../widgets/chip.tsx";
import { fixedWidth } from "../widgets/facts.tsx";
import { multiField, oneItemField, textField, yesNoField } from "../widgets/filterFields.tsx";
import { countKpi, troubleKpi } from "../widgets/kpiGrid.tsx";
import { timeColumns } from "./timeColumns.tsx";
import { inWords } from "./vocabulary.tsx";

/**
 * An empty string was recorded and reads "(none)", while null or undefined reads NOT_RECORDED.
 * With ?? alone the empty string would pass through and leave the cell blank.
 */
const orNone = (text: Maybe<string>) => (text === "" ? "(none)" : (text ?? NOT_RECORDED));

/**
 * The two visitor choices filter on the single returning flag, the same one that visitorCell turns
 * into a chip.
 */
const LANDINGS: Report<LandingsSummary> = {
  tab: "utm",
  pageSize: 50,
  isReadAsOne: true,
  fields: [
    oneItemField("UTM", "utm", "tiktok_1"),
    oneItemField("Source", "utm_source", "tiktok"),
    oneItemField("Medium", "utm_medium", "social"),
    oneItemField("Campaign", "utm_campaign", "launch"),
    oneItemField("Landing path", "path", "/pricing"),
    oneItemField("Referrer host", "referrer_host", "t.co"),
    multiField("Device", "device_type", inWords("desktop", "mobile", "tablet", "bot", "unknown")),
    oneItemField("Browser", "browser", "Chrome"),
    oneItemField("OS", "os", "Windows"),
    yesNoField("Visitor", "returning", "Returning", "New"),
    textField("IP", "ip"),
    textField("Visitor id", "visitor_id"),
    textField("Search", "search", "campaign, url or user agent"),
  ],
  // The figures are read straight from the summary and nothing is added up here. The top UTM is
  // text and not a count, so its tile is written out by hand and goes through orNone as the table
  // cells do.
  figures: (summary) => ({
    kpis: [
      countKpi("Landings", summary.landings, "in this window"),
      countKpi("Unique visitors", summary.unique_visitors),
      countKpi("New", summary.new_visitors, "first time here"),
      countKpi("Returning", summary.returning_visitors),
      countKpi("Campaigns", summary.campaigns, "distinct utm values"),
      troubleKpi("Bots", summary.bots, "warning", "counted, not removed"),
      countKpi("Unique IPs", summary.unique_ips),
      { label: "Top UTM", value: orNone(summary.top_utm) },
    ],
    charts: [
      {
        title: "Landings",
        series: [
          { key: "landings", label: "Landings", kind: "bar" },
          { key: "unique_visitors", label: "Unique visitors" },
          { key: "new_visitors", label: "New visitors" },
        ],
      },
    ],
    breakdowns: [
      ["By UTM", "by_utm"],
      ["By source", "by_source"],
      ["By medium", "by_medium"],
      ["By campaign", "by_campaign"],
      ["By landing path", "by_path"],
      ["By referrer host", "by_referrer_host"],
      ["By device", "by_device"],
      ["By browser", "by_browser"],
      ["By OS", "by_os"],
      ["By language", "by_language"],
      ["By time zone", "by_timezone"],
    ],
  }),
  tables: [
    reportTable<LandingRow>({
      id: "list",
      caption: "UTM landings",
      empty: "No campaign links were followed in this window.",
      footnote:
        "Newest first. Written by the website's own beacon, so a blocked script records nothing and a crawler records a landing nobody made. Open a row for the stored document.",
      // Without the fallback, a missing id would put the word "undefined" or "null" into the
      // title.
      onSelect: (row) => showRecord(`Landing ${row.id ?? NOT_RECORDED}`, row),
      columns: [
        ...timeColumns<LandingRow>((row) => row.received_at),
        { header: "UTM", cell: (row) => <Chip tone={row.utm ? "info" : "neutral"}>{orNone(row.utm)}</Chip> },
        {
          header: "Source, medium, campaign",
          // Three fields share one cell, for example tiktok, social and launch. No separator is
          // given, so joinPresent uses its default, unlike the record title on the events tab.
          cell: (row) => joinPresent([row.utm_source, row.utm_medium, row.utm_campaign]),
        },
        { header: "Landing path", cell: (row) => orNone(row.path) },
        {
          header: "Referrer host",
          // Only a row with neither a host nor a referrer is called "direct". If there is a
          // referrer but no host, the visit did come from somewhere, so the cell gets null instead
          // of a wrong claim.
          cell: (row) => row.referrer_host || (row.referrer ? null : "direct"),
        },
        {
          header: "Device",
          // The literal "unknown" is dropped before joining, so mobile, unknown and Windows leave
          // mobile and Windows. If ua is missing, three undefined parts pass this filter and are
          // left to joinPresent.
          cell: ({ ua }) =>
            joinPresent([ua?.device_type, ua?.browser, ua?.os].filter((part) => part !== "unknown")),
        },
        { header: "IP", cell: (row) => row.ip && fixedWidth(row.ip) },
        { header: "Visitor", cell: visitorCell },
        { header: "Locale", cell: ({ client }) => joinPresent([client?.language, client?.timezone]) },
      ],
    }),
  ],
};

export const UtmTab = () => <ReportView report={LANDINGS} />;

/**
 * Shows the first eight characters of the visitor id to keep the column narrow; the whole id is
 * still in the row that showRecord receives.
 */
function visitorCell({ visitor_id, returning }: Unchecked<LandingRow>) {
  return (
    <>
      {fixedWidth(visitor_id?.slice(0, 8))}{" "}
      {returning ? <Chip tone="bright">returning</Chip> : <Chip tone="success">new</Chip>}
    </>
  );
}
