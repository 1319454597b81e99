import type { BridgeDefinition, ShellWindow, WindowOptions } from "#desktop/shell.ts";
import type { CameraShell } from "../../camera/hiddenPage.ts";

type Listener = (payload: unknown) => void;

/** A page that records what it is told to hear: a line for each second, with what was heard in it. */
class SimulatedCameraPage {
  private readonly channels: Record<string, string>;
  private readonly listeners = new Map<string, Listener>();
  private hears = false;

  constructor(bridge: BridgeDefinition) {
    const methods = Object.entries(bridge.velmoraWebcam ?? {});
    this.channels = Object.fromEntries(methods.map(([name, channel]) => [name, Object.values(channel)[0]!]));
  }

  on(event: string, listener: Listener): void {
    this.listeners.set(event, listener);
  }

  receive(channel: string, listener: Listener): void {
    this.listeners.set(channel, listener);
  }

  async loadDocument(): Promise<void> {
    const since = Date.now();
    this.tell("camera", { since });
    this.tell("microphone", { since });
    this.tell("ready", since);
  }

  send(channel: string, payload: unknown): void {
    if (channel === this.channels.onMicrophone) this.hears = payload === true;
    if (channel === this.channels.onNewFile) void this.loadDocument();
    if (channel === this.channels.onStop) this.tell("stopped");
  }

  record(second: number, bytes = 0): void {
    this.tell(
      "chunk",
      Buffer.from(`${second} ${this.hears ? "voice" : "silence"}`.padEnd(bytes - 1).concat("\n")),
    );
  }

  sleep(): void {
    this.tell("fellBehind", Number.NEGATIVE_INFINITY);
  }

  crash(): void {
    this.listeners.get("crashed")?.("killed");
  }

  setContentProtection(): void {}
  destroy(): void {}
  isDestroyed = () => false;

  private tell(method: string, payload?: unknown): void {
    this.listeners.get(this.channels[method]!)?.(payload);
  }
}

/** A desktop whose camera pages, newest last, are simulated. */
export function simulatedCameraShell(): { shell: CameraShell; pages: SimulatedCameraPage[] } {
  const pages: SimulatedCameraPage[] = [];
  const shell = {
    info: { platform: "linux" },
    session: () => ({ setPermissionRule: () => {} }),
    createWindow: ({ bridge = {} }: WindowOptions) => {
      const page = new SimulatedCameraPage(bridge);
      pages.push(page);
      return page as unknown as ShellWindow;
    },
  } as unknown as CameraShell;
  return { shell, pages };
}
