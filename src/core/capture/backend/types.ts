import type { CaptureBackendDescriptor, HelperIdentity, NativeEngineStatus } from "#contract/capture.ts";
import type { HelperCommand, JsonObject, NativeEvent } from "#contract/helperProtocol.ts";

export type {
  JsonObject,
  NativeEvent,
  StartCapturePayload,
} from "#contract/helperProtocol.ts";

export const REQUEST_TIMEOUT_MS = 20_000;

interface CaptureBackendEvents {
  /** After every change of the stored status. */
  status: (status: NativeEngineStatus) => void;
  /** Every helper event except the hello. */
  event: (event: NativeEvent) => void;
  /** The helper is back after it was lost or restarted: a new process that knows nothing of the one before. */
  restarted: (status: NativeEngineStatus) => void;
}

/** The core's single handle on the capture helper of its platform. */
export interface CaptureBackend {
  readonly descriptor: CaptureBackendDescriptor;
  getStatus(): NativeEngineStatus;
  getIdentity(): HelperIdentity | undefined;
  /** Launches the helper when needed and completes its handshake; a failed launch is a status, not an error. */
  start(): Promise<NativeEngineStatus>;
  restart(): Promise<NativeEngineStatus>;
  dispose(): Promise<void>;
  request(command: HelperCommand, payload?: object, timeoutMs?: number): Promise<JsonObject>;
  requestScreenPermission(): Promise<{ screen: boolean; requiresRestart: boolean }>;

  on<E extends keyof CaptureBackendEvents>(event: E, listener: CaptureBackendEvents[E]): this;
  off<E extends keyof CaptureBackendEvents>(event: E, listener: CaptureBackendEvents[E]): this;
}
