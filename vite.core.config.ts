import { defineConfig } from "vite";
import { pageScript, preloadScript } from "./scripts/pageScript.ts";
import { readDeployment } from "./src/core/common/deployment.ts";

const APPLICATION = { electron: "src/core/electronMain.ts" };
const HELPER = { helper: "src/helper/main.ts", "chart-reader": "src/helper/watching/readerMain.ts" };

/** The programs of each mode. The first two go into an installed build, and carry the packages that they import. */
const PROGRAMS: Record<string, Record<string, string>> = {
  installed: APPLICATION,
  helper: HELPER,
  uninstalled: {
    ...APPLICATION,
    ...HELPER,
    main: "src/core/main.ts",
    conformance: "src/desktop/electron/conformanceMain.ts",
    "capture-helper": "simulators/capture-helper/main.ts",
    service: "simulators/service/main.ts",
    demo: "tests/demo/main.ts",
  },
};

/** Everything that runs in Node: the application's core and the programs that stand in for the outside world. */
export default defineConfig(({ mode }) => ({
  plugins: [pageScript(), mode !== "helper" && preloadScript("src/desktop/electron/preload.ts")],
  define: mode === "installed" ? { INSTALLED_DEPLOYMENT: JSON.stringify(readDeployment(process.env)) } : {},
  // Loading the many files of Zod one by one would slow every start.
  ssr: { external: ["electron"], noExternal: mode === "uninstalled" ? ["zod"] : true },
  build: {
    ssr: true,
    license: mode !== "uninstalled" && { fileName: "licences.md" },
    target: "node20",
    outDir: "dist/node",
    emptyOutDir: true,
    rollupOptions: {
      input: PROGRAMS[mode],
      output: { entryFileNames: "[name].js", chunkFileNames: "[name]-[hash].js" },
    },
  },
}));
