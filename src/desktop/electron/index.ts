export { ElectronShell } from "./electronShell.ts";
export { openTestDesktop } from "./testDesktop.ts";
