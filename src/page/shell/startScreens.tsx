/*
 * Two full-window screens for the time before the workspace: a progress line without a value, and
 * a startup failure with a retry button. Neither keeps state; the caller chooses between them and
 * supplies the message and the retry.
 */
import { RefreshCw, TriangleAlert } from "lucide-react";
import { Button, Tile } from "../ui/index.ts";
import "./startScreens.css";

export function LoadingScreen() {
  return (
    <div className="start-screen start-screen--loading">
      <img src="./brand/velmora-mark-128.png" width={40} height={40} alt="" />
      <strong>Velmora</strong>
      <span className="loading-line" role="progressbar" aria-label="Loading" />
    </div>
  );
}

/**
 * The fallback text stands in only for a missing message; an empty string would be shown as it is.
 */
export function StartupError({ message, retry }: { message?: string; retry: () => void }) {
  return (
    <div className="start-screen" role="alert">
      <Tile>
        <TriangleAlert />
      </Tile>
      <h1>Velmora could not load desktop status</h1>
      <p className="vl-selectable">{message ?? "The core process did not answer the bootstrap request."}</p>
      <Button className="start-retry" icon={<RefreshCw />} onClick={retry}>
        Retry startup
      </Button>
    </div>
  );
}
