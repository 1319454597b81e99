export { ElectronShell } from "./electronShell.ts";
