/*
 * Lists the system permissions that the current settings call for and offers the next step for
 * each one not yet granted. A fixed table says which permissions exist and when they are wanted;
 * the card filters it against the bootstrap state, counts the grants and draws a row for each. The
 * row's control then shows a badge, a request button or a way to the system settings. Screen
 * access is judged by both the permission state and the separate access value, because a grant may
 * need a restart to take effect.
 */
import { Camera, Check, Mic, Monitor } from "lucide-react";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import {
  capturePlatformLabel,
  permissionActionLabel,
  permissionStateLabel,
  useStoreFields,
  useVelmoraStore,
} from "../../store/index.ts";
import { Alert, Badge, Button, Card, Setting } from "../../ui/index.ts";
import type { ScreenAccess } from "../sources/sourceChoice.ts";

/**
 * "as const" keeps each kind a literal, so it can index the permissions and supply the type of the
 * row's "kind" prop.
 */
const PERMISSIONS = [
  {
    kind: "screen",
    title: "Screen Recording",
    description: "Captures only the window or display you select.",
    icon: <Monitor />,
    wanted: () => true,
  },
  {
    kind: "camera",
    title: "Camera",
    description: "Optional face-cam track, recorded separately.",
    icon: <Camera />,
    // Switching the camera off in the settings removes its row, and with it its share of the
    // count.
    wanted: ({ settings }: DesktopBootstrap) => settings.cameraEnabled,
  },
  {
    kind: "microphone",
    title: "Microphone",
    description: "Optional commentary, heard in your exported videos.",
    icon: <Mic />,
    wanted: ({ settings }: DesktopBootstrap) => settings.microphoneEnabled,
  },
] as const;

interface PrivacyCardProps {
  boot: DesktopBootstrap;
  access: ScreenAccess;
}

/** The system's permissions that a session needs, with the way to each. */
export function PrivacyCard({ boot, access }: PrivacyCardProps) {
  const { permissionsError, screenPermissionError, screenPermissionMessage } = useStoreFields(
    "permissionsError",
    "screenPermissionError",
    "screenPermissionMessage",
  );
  const { permissions } = boot;
  // The list is optional; comparing with true turns an absent one into a plain false.
  const screenIsFree = permissions.notApplicable?.includes("screen") === true;
  // With the camera and microphone off on a platform that needs no screen grant, no rows remain
  // and the count badge is dropped too.
  const rows = PERMISSIONS.filter((row) => row.wanted(boot) && !(row.kind === "screen" && screenIsFree));
  // Counts among the shown rows only, so an unused permission cannot hold the figure down: screen
  // granted and camera wanted but denied gives 1/2.
  const granted = rows.filter((row) => permissions[row.kind] === "granted").length;
  return (
    <Card
      density="roomy"
      title={`${capturePlatformLabel(permissions.platform)} privacy`}
      description={
        screenIsFree
          ? "Windows does not require a Screen Recording grant. Camera and microphone access use Windows privacy settings."
          : "Screen Recording is the only required grant."
      }
      help={
        rows.length > 0 && (
          <Badge>
            <code>
              {granted}/{rows.length}
            </code>
          </Badge>
        )
      }
    >
      {permissionsError && (
        <Alert tone="error" title="Could not refresh permissions">
          {permissionsError}
        </Alert>
      )}
      {screenPermissionError && (
        <Alert tone="error" title="Screen Recording request failed">
          {screenPermissionError}
        </Alert>
      )}
      {screenPermissionMessage && access !== "restart-pending" && (
        <Alert tone={access === "ready" ? "success" : "info"} title="Screen Recording status">
          {screenPermissionMessage}
        </Alert>
      )}
      {rows.map((row) => (
        <Setting
          key={row.kind}
          icon={row.icon}
          label={
            <>
              {row.title} {row.kind === "screen" && <Badge>Required</Badge>}
            </>
          }
          description={row.description}
        >
          <PermissionState boot={boot} access={access} kind={row.kind} title={row.title} />
        </Setting>
      ))}
    </Card>
  );
}

interface PermissionStateProps extends PrivacyCardProps {
  kind: (typeof PERMISSIONS)[number]["kind"];
  title: string;
}

function PermissionState({ boot: { permissions }, access, kind, title }: PermissionStateProps) {
  // The hook stands before the && so that it runs on every render, as React requires. The flag
  // concerns the screen request alone, hence the test on the kind.
  const requesting = useVelmoraStore((state) => state.screenPermissionRequesting) && kind === "screen";
  // Read without subscribing, since these are actions to call and not values to draw.
  const { requestScreenPermission, openPermissionSettings } = useVelmoraStore.getState();
  const state = permissions[kind];
  if (state === "granted") {
    // The system may already report a grant that this run cannot use yet, so the restart badge has
    // to be chosen before the plain "Granted" one.
    if (kind === "screen" && access === "restart-pending")
      return <Badge tone="warning">Restart required</Badge>;
    return (
      <Badge tone="success">
        <Check size={12} /> Granted
      </Badge>
    );
  }
  // Only the screen can be requested from here, and only while access says so. In the remaining
  // cases the button opens the system settings for that kind, and its label is chosen from the
  // same flag.
  const canRequest = kind === "screen" && access === "requestable";
  const platform = capturePlatformLabel(permissions.platform);
  return (
    <span title={`${platform} reports ${title} as ${permissionStateLabel(state)}`}>
      <Button
        size="small"
        busy={requesting}
        onClick={() => (canRequest ? requestScreenPermission() : openPermissionSettings(kind))}
      >
        {requesting ? "Requesting…" : permissionActionLabel(state, canRequest)}
      </Button>
    </span>
  );
}
