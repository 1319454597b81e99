import { StrictMode, useEffect, useState } from "react";
import { createRoot } from "react-dom/client";
import type { DesktopBootstrap } from "#contract/desktopApi.ts";
import "./ui/index.ts";

function App() {
  const [state, setState] = useState<DesktopBootstrap | string>("Loading Velmora");
  useEffect(() => {
    window.velmora?.bootstrap().then(setState, (error: Error) => setState(error.message));
  }, []);
  if (typeof state === "string") return <main>{state}</main>;
  return (
    <main>
      Velmora {state.version} on {state.platform}, {state.clips.length} clips
    </main>
  );
}

createRoot(document.getElementById("root")!).render(
  <StrictMode>
    <App />
  </StrictMode>,
);
