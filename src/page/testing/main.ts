import { devClips } from "./clips.ts";
import { createDesktopStub, type DesktopStub } from "./desktopStub.ts";

/** The whole page over a desktop in memory, at /testing/ of the development server: /testing/?clips=5000 fills the library. */
declare global {
  interface Window {
    desktopStub: DesktopStub;
  }
}

const count = new URLSearchParams(location.search).get("clips") ?? 24;
window.desktopStub = createDesktopStub({ clips: devClips(Number(count)) });
window.velmora = window.desktopStub;
await import("../main.tsx");
