import { Cpu } from "lucide-react";
import type { RenderRequirements } from "#model/exporting/renderRequirements.ts";
import { useSettings, useVelmoraStore } from "../store/index.ts";
import { Badge, Button, Card, ToggleSetting } from "../ui/index.ts";
import { useCloudRenderStatus } from "./useCloudRenderStatus.ts";
import "./cloudRendering.css";

/** The switch for cloud rendering, and what it means. `compact` is its form on the settings page. */
export function CloudRenderingSettings({ compact }: { compact?: boolean }) {
  const { snapshot, error } = useCloudRenderStatus();
  const { settings, change } = useSettings();
  const enabled = settings?.cloudRenderingEnabled === true;
  const onWindows = useVelmoraStore((state) => state.boot?.platform === "win32");
  const setView = useVelmoraStore((state) => state.setView);
  return (
    <Card data-tour={compact ? undefined : "cloud-rendering-mode"}>
      <ToggleSetting
        density="roomy"
        label="Cloud Rendering"
        description="Priority queue. Original footage is processed in the cloud and the finished video downloads here."
        checked={enabled}
        onChange={(cloudRenderingEnabled) => change({ cloudRenderingEnabled })}
      />
      <div className="cloud-switch-facts">
        <p className="cloud-caption">
          When enabled, completed trades upload their original screen and camera/audio recordings, even if
          hidden or muted in the export. Every finished export saves locally; cloud sync also keeps it in your
          cloud library. Temporary processing uploads are required even when cloud sync is off.
        </p>
        {!enabled && onWindows && <ThisComputer requirements={snapshot?.requirements} />}
        {error && <p className="cloud-caption">{error} Local export remains available.</p>}
        {compact && <Button onClick={() => setView("cloud-rendering")}>View cloud renders</Button>}
      </div>
    </Card>
  );
}

function ThisComputer({ requirements }: { requirements?: RenderRequirements }) {
  const findings = requirements
    ? [`${requirements.logicalCores} CPU threads · ${requirements.memoryGiB} GB RAM`, ...requirements.reasons]
    : ["Checking local rendering requirements"];
  return (
    <div className="cloud-computer">
      <Cpu aria-hidden />
      <strong>On this PC {requirements?.status === "slow" && <Badge tone="warning">SLOW</Badge>}</strong>
      <p className="vl-muted">
        {findings.join(". ")}. Enable cloud rendering to take video processing off this PC. Upload speed,
        queue time and video complexity affect completion time.
      </p>
    </div>
  );
}
