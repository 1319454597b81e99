export { hasCompletedWelcome } from "./completion.ts";
export { WelcomeCarousel } from "./welcomeCarousel.tsx";
