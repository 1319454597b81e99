import { defineConfig } from "vite";
import { pageScript } from "./scripts/pageScript.ts";

/** Everything that runs in Node: the application's core and the programs that stand in for the outside world. */
export default defineConfig({
  plugins: [pageScript()],
  build: {
    ssr: true,
    target: "node20",
    outDir: "dist/node",
    emptyOutDir: true,
    rollupOptions: {
      input: {
        main: "src/core/main.ts",
        "capture-helper": "simulators/capture-helper/main.ts",
        service: "simulators/service/main.ts",
        demo: "tests/demo.ts",
      },
      output: { entryFileNames: "[name].js", chunkFileNames: "[name]-[hash].js" },
    },
  },
});
