import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { cameraFileName, cameraRecordings } from "../../camera/cameraFiles.ts";
import { notePresence } from "../../camera/presence.ts";
import type { CameraStartInput, CameraState, WebcamCapture } from "../../camera/types.ts";

/** A camera without a page: each recording holds the moment of its first picture, in epoch milliseconds. */
export class ScriptedCamera implements WebcamCapture {
  private state: CameraState = { status: "disabled", audio: "disabled", bytesWritten: 0 };
  private session?: CameraStartInput;
  private path = "";
  private startedAt = 0;

  async start(input: CameraStartInput): Promise<CameraState> {
    this.session = input;
    this.record();
    return this.state;
  }

  record(): void {
    const { session } = this;
    if (!session?.wanted().cameraEnabled || this.state.status === "recording") return;
    this.startedAt = session.now();
    this.path = join(session.outputDirectory, cameraFileName(this.startedAt));
    try {
      mkdirSync(session.outputDirectory, { recursive: true });
      writeFileSync(this.path, String(this.startedAt));
      this.state = { ...this.state, status: "recording" };
      this.notePresence();
    } catch {
      this.state = { ...this.state, status: "failed" };
    }
  }

  lose(status: "failed" | "stopped" = "failed"): void {
    this.state = { ...this.state, status };
    this.notePresence();
  }

  private notePresence(): void {
    const { session, state } = this;
    if (!session) return;
    const seen = state.status === "recording";
    notePresence(session.outputDirectory, { sinceMs: session.now(), seen, heard: false });
  }

  async stop(): Promise<void> {
    this.lose("stopped");
    this.session = undefined;
  }

  async deleteRecordings(folder: string, isUnwanted: (path: string) => boolean): Promise<void> {
    const isGrowing = (path: string) => path === this.path && this.state.status === "recording";
    for (const path of await cameraRecordings(folder)) if (isUnwanted(path) && !isGrowing(path)) rmSync(path);
  }

  get isFileLong(): boolean {
    return this.state.status === "recording" && this.session!.now() - this.startedAt > 600_000;
  }

  beginNewFile(): void {
    this.lose();
    this.record();
  }

  follow(): void {}
  getState = () => this.state;

  async savedUntil(): Promise<void> {}
}
