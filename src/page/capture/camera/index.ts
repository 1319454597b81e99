export * from "./cameraSourcePicker.tsx";
export * from "./cameraToggle.tsx";
export * from "./startGate.ts";
