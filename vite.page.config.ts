import { defineConfig } from "vite";
import { readDeployment } from "./src/core/common/deployment.ts";
import { LOCAL_CSP, packagedCsp } from "./src/core/shell/contentPolicy.ts";

/** The page: what the main window shows. The built one declares its own policy: no inline scripts or styles. */
export default defineConfig(({ mode }) => ({
  root: "src/page",
  base: "./",
  envPrefix: "VELMORA_RELEASE_PARTNER_",
  plugins: [
    {
      name: "content-policy",
      apply: "build",
      transformIndexHtml: () => [
        {
          tag: "meta",
          attrs: {
            "http-equiv": "Content-Security-Policy",
            content: mode === "uninstalled" ? LOCAL_CSP : packagedCsp(readDeployment(process.env)),
          },
        },
      ],
    },
  ],
  build: {
    outDir: "../../dist/page",
    emptyOutDir: true,
    license: mode !== "uninstalled" && { fileName: "licences.md" },
    target: "chrome130",
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    chunkSizeWarningLimit: 2000,
    rollupOptions: {
      // Some packages mark modules for servers that render React; no such server reads this build.
      onLog: (level, log, tell) => log.code !== "MODULE_LEVEL_DIRECTIVE" && tell(level, log),
    },
  },
}));
