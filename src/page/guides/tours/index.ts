export { TutorialContext, TutorialReplayButton } from "./tutorialContext.tsx";
export { TutorialProvider } from "./tutorialProvider.tsx";
