import "./tokens.css";
import "./base.css";

export * from "./alert.tsx";
export * from "./button.tsx";
export * from "./classes.ts";
export * from "./dialog.tsx";
export * from "./fields.tsx";
export * from "./layout.tsx";
export * from "./pillTabs.tsx";
export * from "./popover.tsx";
export * from "./progress.tsx";
export * from "./switch.tsx";
export * from "./tooltip.tsx";
