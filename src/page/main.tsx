/*
 * Mounts the app inside its error boundary if `window.velmora` exists, and `BridgeUnavailable`
 * otherwise. `strictPolicy.ts` stays the first import so that it is evaluated before React and the
 * interface.
 */
import "./strictPolicy.ts";
import { createRoot } from "react-dom/client";
import "./ui/index.ts";
import { App } from "./shell/app.tsx";
import { BridgeUnavailable } from "./shell/bridgeUnavailable.tsx";
import { RendererErrorBoundary } from "./shell/rendererErrorBoundary.tsx";

const root = createRoot(document.getElementById("root")!, {
  onCaughtError: (error, { componentStack }) =>
    console.error("[renderer] uncaught error", error, componentStack),
});
root.render(
  window.velmora ? (
    <RendererErrorBoundary>
      <App />
    </RendererErrorBoundary>
  ) : (
    <BridgeUnavailable />
  ),
);
