import type { CaptureBackend } from "../backend/types.ts";
import type { CaptureBoard } from "./captureBoard.ts";
import type { CaptureControllerOptions, CaptureLibrary, WebcamCapture } from "./collaborators.ts";
import type { OpenTradeSnapshots } from "./openTradeSnapshots.ts";
import type { SessionSettings } from "./sessionSettings.ts";
import type { TradeBook } from "./tradeBook.ts";
import type { TradeClips } from "./tradeClips.ts";
import type { TradeLevels } from "./tradeLevels.ts";
import type { TradeView } from "./tradeView.ts";

/** What the controller's modules work with; each names the ones it needs. */
export interface CaptureParts {
  options: CaptureControllerOptions;
  backend: CaptureBackend;
  library: CaptureLibrary;
  camera: WebcamCapture | undefined;
  /** Epoch milliseconds. */
  now: () => number;
  board: CaptureBoard;
  session: SessionSettings;
  book: TradeBook;
  levels: TradeLevels;
  view: TradeView;
  snapshots: OpenTradeSnapshots;
  clips: TradeClips;
}

export type Parts<K extends keyof CaptureParts> = Pick<CaptureParts, K>;
