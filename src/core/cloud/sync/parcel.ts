import type { CloudClipProject, CloudClipRecord } from "#contract/service/clips.ts";
import type { ClipRecord } from "#model/clip.ts";
import { toPutClipMetadataRequest } from "../facts/clipMetadata.ts";
import {
  cloudFactsMatch,
  cloudFingerprint,
  toCreateClipRequest,
  toUpdateClipRequest,
} from "../facts/clipRequests.ts";
import { tradesOfExport } from "../facts/exportedTrades.ts";
import { isMadeOn, namesEdit, publicAfter } from "../sources/receipt.ts";
import type { UploadSource } from "../sources/uploadSource.ts";
import type { Collaborators } from "./collaborators.ts";
import type { JournalEntry } from "./entry.ts";
import { isProjectOwed } from "./queueRules.ts";
import { exportRevision, projectRevision } from "./revisions.ts";
import { withRecording } from "./snapshot.ts";
import { asHeld, asInExport } from "./toldTrades.ts";

export type Parcel = ReturnType<typeof packed>;

/**
 * All that may leave this computer for one clip, as the clip, its entry and the consent are now. Each part comes with the
 * revision by which the journal remembers it, and is made only when it is taken out: most of it is in the cloud already.
 * What changes from now on makes the next parcel.
 */
export function packed(
  { accountId, sources, appVersion }: Pick<Collaborators, "accountId" | "sources" | "appVersion">,
  clip: ClipRecord,
  entry: JournalEntry,
  mediaTracks: boolean,
) {
  const request = { includeMediaTracks: mediaTracks, source: entry.source ?? undefined };
  /** The clip as it was exported, if it has been edited since. */
  const exported = entry.project_snapshot ? withRecording(entry.project_snapshot, clip) : clip;
  const revision = projectRevision(exported, mediaTracks);
  const { userEdit, autoEdit } = exported;
  return {
    clipId: clip.id,
    mediaTracks,
    source: entry.source,
    comesFromCloud: clip.cloudSource !== undefined,
    exportRevision: exportRevision(clip),
    exportedTrades: tradesOfExport(clip),
    facts: {
      revision: cloudFingerprint(clip),
      /** Those of a merged clip follow the video, and are told after it. */
      followVideo: clip.merge !== undefined,
      areIn: (record: CloudClipRecord) => cloudFactsMatch(record, clip),
      toCreate: () => toCreateClipRequest(entry.source === "export" ? asInExport(clip) : clip, appVersion),
      toUpdate: (version: string | null) => toUpdateClipRequest(clip, version),
      observed(uploaded: "raw" | "export", latest: JournalEntry) {
        const held = asHeld(clip, latest);
        if (!held) throw new Error("Another computer has sent the video, and knows which trades it shows.");
        return toPutClipMetadataRequest({ ...held, userEdit, autoEdit }, { appVersion, uploaded });
      },
    },
    assertReachable: () => sources.assertReachable(clip),
    async video(signal: AbortSignal) {
      const file = await sources.source(clip, request, signal);
      const kind: "raw" | "export" = file.path === clip.exportPath ? "export" : "raw";
      return { file, kind };
    },
    /** Of the video that this run has sent, or else of the one that the cloud has. */
    poster: (uploaded?: UploadSource) =>
      sources.thumbnail(clip, { ...request, source: entry.cloud.uploaded_kind ?? request.source, uploaded }),
    project: {
      revision,
      snapshot: entry.project_snapshot,
      isOwed: entry.project_snapshot
        ? entry.cloud.project_fingerprint !== revision
        : isProjectOwed(entry, clip, accountId),
      /** Whether the clip's edit was made on that of this project. A snapshot's receipt may be of an earlier save. */
      isMadeOn(existing: CloudClipProject) {
        if (namesEdit(clip, accountId)) return isMadeOn(existing, clip, accountId);
        const known = entry.cloud.project_revision ?? clip.cloudSource?.projectRevision ?? existing.revision;
        return known === existing.revision;
      },
      /** Whether this project's edit was saved here after the clip was exported with an earlier one. */
      isOutdatedBy({ recipe }: CloudClipProject) {
        const saved = (recipe as { clip: ClipRecord }).clip.userEdit?.updatedAt ?? "";
        const isEditedSince = exported.userEdit?.updatedAt !== clip.userEdit?.updatedAt;
        return isEditedSince && saved > (exported.userEdit?.updatedAt ?? "");
      },
      /** What the clip's public video was made from. The project that is there tells it, unless it was posted here since. */
      publicOrigin: (existing: CloudClipProject | null) => publicAfter(clip, existing, accountId).posted,
      prepare: (signal: AbortSignal) => sources.project(exported, request, signal),
    },
    discard: () => sources.discardStaged(clip),
  };
}
