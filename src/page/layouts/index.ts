export { ExportDialog } from "./exportDialog.tsx";
export { LayoutPicker } from "./layoutPicker.tsx";
export { LayoutSurface } from "./layoutSurface.tsx";
export { LayoutsView } from "./layoutsView.tsx";
