import { Cloud, RefreshCw } from "lucide-react";
import { useState } from "react";
import { isJobLive } from "#contract/service/renders.ts";
import { desktop } from "../store/desktop.ts";
import { errorMessage, useVelmoraStore } from "../store/index.ts";
import { Alert, Card, EmptyState, IconButton, Page } from "../ui/index.ts";
import { CloudRenderingSettings } from "./cloudRenderingSettings.tsx";
import { JobRow, WaitingRow } from "./renderRows.tsx";
import { useCloudRenderStatus } from "./useCloudRenderStatus.ts";

/** The cloud rendering switch, the exports on their way to the cloud, and the service's recent jobs. */
export function CloudRenderingView() {
  const { snapshot, error, refresh } = useCloudRenderStatus();
  const [cancelError, setCancelError] = useState<string>();
  const clips = useVelmoraStore((state) => state.boot?.clips);
  const stages = useVelmoraStore((state) => state.renderStages);
  const jobs = snapshot?.jobs ?? [];
  const waiting = (clips ?? []).filter(
    ({ id }) => stages[id] && !jobs.some((job) => job.clip_id === id && isJobLive(job)),
  );
  const problem = cancelError ?? error;

  const cancel = (jobId: string) => {
    setCancelError(undefined);
    return desktop()
      .cancelCloudRender(jobId)
      .then(refresh, (failure) =>
        setCancelError(errorMessage(failure, "The render could not be cancelled.")),
      );
  };

  return (
    <Page
      eyebrow={
        <>
          <Cloud aria-hidden /> Cloud rendering
        </>
      }
      title="Your trading PC can take a break."
      description="Upload the recording. Keep editing locally. Download the finished video."
      width="reading"
      actions={
        <IconButton label="Refresh cloud renders" onClick={refresh}>
          <RefreshCw />
        </IconButton>
      }
    >
      <CloudRenderingSettings />
      <Card title="Recent renders">
        {problem && <Alert tone="error">{problem}</Alert>}
        {jobs.length + waiting.length === 0 ? (
          <EmptyState icon={<Cloud />} title="Ready when your next trade closes">
            Enable Cloud Rendering, or choose Cloud when you export a clip. Uploading, queued and completed
            videos will appear here.
          </EmptyState>
        ) : (
          <ul className="cloud-rows">
            {waiting.map((clip) => (
              <WaitingRow key={clip.id} clip={clip} />
            ))}
            {jobs.map((job) => (
              <JobRow key={job.id} job={job} onCancel={() => cancel(job.id)} />
            ))}
          </ul>
        )}
      </Card>
    </Page>
  );
}
