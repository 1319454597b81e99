import { defineConfig } from "vite";

/** The page: what the main window shows. Its policy allows no inline scripts or styles and no data: scripts. */
export default defineConfig({
  root: "src/page",
  base: "./",
  build: {
    outDir: "../../dist/page",
    emptyOutDir: true,
    target: "chrome130",
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000,
  },
});
