/*
 * Offers the interface of a capture backend without a process behind it. Status, start and restart
 * report why capture is unavailable, a permission request is answered with no, and only a request
 * for a command rejects, so callers need no special case until they want something done.
 */
import { EventEmitter } from "node:events";
import type { CaptureBackendDescriptor, NativeEngineStatus } from "#contract/capture.ts";
import {
  CaptureBackendUnavailableError,
  describeMissingBackend,
  unsupportedBackendDescriptor,
} from "./descriptors.ts";
import type { CaptureBackend } from "./types.ts";

/** Stands where the operating system has no capture helper: the application runs, and says why it cannot record. */
export class UnsupportedPlatformCaptureBackend extends EventEmitter implements CaptureBackend {
  readonly descriptor: CaptureBackendDescriptor;

  constructor(private readonly platform: string = process.platform) {
    super();
    this.descriptor = unsupportedBackendDescriptor(platform);
  }

  /**
   * Built anew from the platform on each call; nothing is stored, and restartCount stays 0.
   */
  getStatus(): NativeEngineStatus {
    const unavailable = describeMissingBackend(this.platform);
    return {
      health: "unavailable",
      message: unavailable.message,
      unavailable,
      backend: this.descriptor,
      restartCount: 0,
      recentLog: [],
    };
  }

  getIdentity(): undefined {
    return undefined;
  }

  /**
   * Resolves instead of rejecting, since a failed start is a status in this interface. Listeners
   * are told on each call, although nothing has changed.
   */
  async start(): Promise<NativeEngineStatus> {
    this.emit("status", this.getStatus());
    return this.getStatus();
  }

  restart(): Promise<NativeEngineStatus> {
    return this.start();
  }

  async dispose(): Promise<void> {
    this.removeAllListeners();
  }

  /**
   * Rejects for any command, with an error built from the same description that getStatus shows.
   */
  async request(): Promise<never> {
    throw new CaptureBackendUnavailableError(describeMissingBackend(this.platform));
  }

  async requestScreenPermission() {
    return { screen: false, requiresRestart: false };
  }
}
