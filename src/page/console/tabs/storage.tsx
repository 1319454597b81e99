/*
 * Describes the storage tab as one report with two tables, by account and by clip, under one
 * filter bar. Both tables reuse the same column objects for the account, the stored total and the
 * size of each kind of file. storageKpis builds the tiles from the summary, and sizes stay plain
 * byte counts until formatBytes turns them into text.
 */
import type {
  BytesByKind,
  StorageAccountRow,
  StorageObjectRow,
  StorageSummary,
  Unchecked,
} from "#contract/account/staffAnswers.ts";
import { showRecord } from "../developerStore.ts";
import { formatBytes, formatCount, formatDateTime, type Maybe, NOT_RECORDED } from "../formats.ts";
import { type Report, reportTable } from "../report/report.ts";
import { ReportView } from "../report/reportView.tsx";
import type { Column } from "../widgets/dataTable.tsx";
import { multiField, numberField, selectField } from "../widgets/filterFields.tsx";
import { countKpi, type Kpi, toneAboveZero } from "../widgets/kpiGrid.tsx";
import {
  ACCOUNT_FIELD,
  accountLabel,
  inWords,
  RETENTION_FIELD,
  SYNC_STATE_FIELD,
  syncStateChip,
} from "./vocabulary.tsx";

/**
 * Names just the fields that the shared columns read, so that one column object fits the rows of
 * both tables. A shared column that reads another field needs it added here, and both row types
 * must then have it.
 */
type StorageColumn = Column<Pick<StorageAccountRow, "account" | "bytes" | "bytes_total">>;

const ACCOUNT_COLUMN: StorageColumn = { header: "Account", cell: (row) => accountLabel(row.account) };
/**
 * The sort key is not the name of the field shown. The cell reads bytes_total, while bytes on the
 * row is the object split by kind that kindColumn reads.
 */
const STORED_COLUMN: StorageColumn = {
  header: "Stored",
  cell: (row) => formatBytes(row.bytes_total),
  numeric: true,
  sortKey: "bytes",
};
/**
 * Makes the column for one kind of file: kindColumn("Exports", "export") reads row.bytes?.export.
 * The keyof type turns a misspelt kind into a compile error, and a row without bytes passes
 * undefined to formatBytes.
 */
const kindColumn = (header: string, kind: keyof BytesByKind): StorageColumn => ({
  header,
  cell: (row) => formatBytes(row.bytes?.[kind]),
  numeric: true,
});

const STORAGE: Report<StorageSummary> = {
  tab: "storage",
  pageSize: 50,
  isReadAsOne: true,
  fields: [
    ACCOUNT_FIELD,
    selectField("GCS bucket", "storage_bucket", inWords("media", "renders", "public")),
    multiField("Object kind", "kind", inWords("source", "thumbnail", "export", "public")),
    SYNC_STATE_FIELD,
    RETENTION_FIELD,
    numberField("Minimum bytes", "min_bytes"),
  ],
  // Sizes and counts sit in separate charts because the format here is set for a whole chart. The
  // four breakdowns are all in bytes, so the retention and sync state lists show how much is
  // stored in each state, not how many clips.
  figures: (summary) => ({
    kpis: storageKpis(summary),
    charts: [
      {
        title: "Bytes added",
        format: formatBytes,
        series: [
          { key: "bytes_added", label: "Added", kind: "bar" },
          { key: "cumulative_bytes", label: "Running total", kind: "area" },
        ],
      },
      {
        title: "Objects and clips",
        series: [
          { key: "objects_added", label: "Objects" },
          { key: "clips_created", label: "Clips" },
        ],
      },
    ],
    breakdowns: [
      ["Largest accounts", "by_account", formatBytes],
      ["By content type", "by_content_type", formatBytes],
      ["By retention", "by_retention_state", formatBytes],
      ["By sync state", "by_sync_state", formatBytes],
    ],
  }),
  tables: [
    reportTable<StorageAccountRow>({
      id: "accounts",
      label: "By account",
      caption: "Storage by account",
      empty: "No accounts matched this filter.",
      // The title uses accountLabel, as the account column does, so the record opens under the
      // name that was in the row.
      onSelect: (row) => showRecord(accountLabel(row.account), row),
      columns: [
        ACCOUNT_COLUMN,
        { header: "Clips", cell: (row) => formatCount(row.clips), numeric: true },
        STORED_COLUMN,
        kindColumn("Sources", "source"),
        kindColumn("Exports", "export"),
        kindColumn("Thumbnails", "thumbnail"),
        kindColumn("Public", "public"),
        { header: "Last upload", cell: (row) => formatDateTime(row.last_upload_at) },
        { header: "Open uploads", cell: (row) => formatCount(row.open_uploads), numeric: true },
      ],
    }),
    reportTable<StorageObjectRow>({
      id: "objects",
      label: "By clip",
      caption: "Storage by clip",
      empty: "No clips matched this filter.",
      // The clip id may be missing, and the record still needs a title, hence the fallback.
      onSelect: (row) => showRecord(row.clip_id ?? NOT_RECORDED, row),
      columns: [
        { header: "Clip", cell: (row) => row.clip_id },
        ACCOUNT_COLUMN,
        STORED_COLUMN,
        kindColumn("Source", "source"),
        kindColumn("Export", "export"),
        kindColumn("Thumbnail", "thumbnail"),
        kindColumn("Public", "public"),
        { header: "Buckets", cell: bucketSummary },
        { header: "Type", cell: (row) => row.content_type },
        { header: "Created", cell: (row) => formatDateTime(row.created_at), sortKey: "created_at" },
        { header: "State", cell: (row) => syncStateChip(row.sync_state) },
        { header: "Retention", cell: (row) => row.retention_state },
      ],
    }),
  ],
};

export const StorageTab = () => <ReportView report={STORAGE} />;

/**
 * The number of tiles varies, since one is added for each entry in bytes_by_bucket. For { media:
 * 10, public: 5 } the tiles "Bucket media" and "Bucket public" follow the public copies, in the
 * object's own key order; without that field none are added.
 */
function storageKpis(summary: Unchecked<StorageSummary>): Kpi[] {
  // Does for byte sizes what countKpi does for counts. The hint stays undefined when it is left
  // out.
  const size = (label: string, bytes: Maybe<number>, hint?: string) => ({
    label,
    value: formatBytes(bytes),
    hint,
  });
  // The expired count is used twice, in the hint of the open uploads tile and for its tone. The
  // tile's colour therefore depends on expired uploads, not on how many are open.
  const { bytes_by_kind: kinds, purge_scheduled: purge, expired_uploads_pending: expired } = summary;
  return [
    size("Stored", summary.total_bytes, "today, every bucket"),
    size("Sources", kinds?.source),
    size("Exports", kinds?.export),
    size("Thumbnails", kinds?.thumbnail),
    size("Public copies", kinds?.public),
    ...Object.entries(summary.bytes_by_bucket ?? {}).map(([name, bytes]) =>
      size(`Bucket ${name}`, bytes, "today"),
    ),
    countKpi("Objects", summary.object_count),
    countKpi("Clips", summary.clip_count),
    countKpi("Accounts with media", summary.accounts_with_media),
    size("Average clip", summary.avg_bytes_per_clip),
    {
      ...countKpi("Open uploads", summary.open_uploads, `${formatCount(expired)} expired`),
      tone: toneAboveZero(expired, "warning"),
    },
    size("Purge scheduled", purge?.bytes, `${formatCount(purge?.clips)} clips`),
    countKpi("Tombstones", summary.tombstones),
  ];
}

/**
 * Turns { source: "media", export: "renders" } into "source in media, export in renders". A row
 * without buckets gives an empty string.
 */
function bucketSummary({ buckets }: Unchecked<StorageObjectRow>) {
  return Object.entries(buckets ?? {})
    .map(([kind, bucket]) => `${kind} in ${bucket}`)
    .join(", ");
}
