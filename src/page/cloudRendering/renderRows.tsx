import { Check, Cloud, X } from "lucide-react";
import type { ReactNode } from "react";
import type { RenderStage } from "#contract/desktopApi.ts";
import { type CloudRenderJob, isJobDone, isJobLive, jobErrorText } from "#contract/service/renders.ts";
import type { ListedClip } from "#model/clip.ts";
import { clipName } from "#model/trades.ts";
import { useRunningExport } from "../clips/useRunningExport.ts";
import { dateAndTime } from "../logic/clipFacts.ts";
import { renderProgressPresentation } from "../logic/renderProgress.ts";
import { useVelmoraStore } from "../store/index.ts";
import { Button, Progress, Tile } from "../ui/index.ts";

const STAGES_WITHOUT_MEASURE: (RenderStage | undefined)[] = ["checking", "connecting", "reconnecting"];

/** An export that the service does not list as under way yet. */
export function WaitingRow({ clip }: { clip: ListedClip }) {
  const { stage, ratio } = useRunningExport(clip);
  const { label, detail } = renderProgressPresentation(stage, ratio);
  return (
    <Row title={clipName(clip)} destination="Original footage stays locally">
      <p>{label}</p>
      <p>{detail}</p>
      <Progress label={label} ratio={stage === "preparing" && Number.isFinite(ratio) ? ratio : undefined} />
    </Row>
  );
}

export function JobRow({ job, onCancel }: { job: CloudRenderJob; onCancel: () => void }) {
  const clip = useVelmoraStore((state) => state.boot?.clips.find(({ id }) => id === job.clip_id));
  const stage = useVelmoraStore((state) => state.renderStages[job.clip_id ?? ""]);
  const ratio = useVelmoraStore((state) => state.renderProgress[job.clip_id ?? ""]);
  const live = isJobLive(job);
  const error = jobErrorText(job);
  const status = isJobDone(job) ? "Complete" : job.status.replaceAll("_", " ");
  const createdAt = Date.parse(job.created_at ?? "");
  const facts = [
    live && stage ? renderProgressPresentation(stage, ratio).label : status,
    job.queue && `${job.queue} queue`,
    createdAt && dateAndTime(createdAt),
  ].filter(Boolean);
  const measured = job.status !== "queued" && !STAGES_WITHOUT_MEASURE.includes(stage);
  return (
    <Row
      title={clip ? clipName(clip) : "Trade clip"}
      outcome={isJobDone(job) ? "success" : job.status === "failed" ? "error" : undefined}
      destination={job.sync_to_cloud ? "Local + cloud library" : "Save locally"}
      onCancel={live ? onCancel : undefined}
    >
      <p>{facts.join(" · ")}</p>
      {live && (
        <Progress label="Cloud export progress" ratio={measured ? (ratio ?? job.progress ?? 0) : undefined} />
      )}
      {error && <p className="cloud-row-error">{error}</p>}
    </Row>
  );
}

interface RowProps {
  title: string;
  outcome?: "success" | "error";
  destination: string;
  onCancel?: () => void;
  children: ReactNode;
}

const Row = ({ title, outcome, destination, onCancel, children }: RowProps) => (
  <li className="cloud-row">
    <Tile size="small" tone={outcome}>
      {outcome === "success" ? <Check /> : outcome === "error" ? <X /> : <Cloud />}
    </Tile>
    <div>
      <strong>{title}</strong>
      {children}
    </div>
    <span className="cloud-caption">{destination}</span>
    {onCancel && (
      <Button size="small" onClick={onCancel}>
        Cancel
      </Button>
    )}
  </li>
);
