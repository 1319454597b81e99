export { DeveloperNav } from "./developerNav.tsx";
export { DeveloperView } from "./developerView.tsx";
export { connectDeveloperEvents } from "./live/liveStore.ts";
