import { build, type Plugin } from "vite";

const SUFFIX = "?script";

/** `import text from "./page.ts?script"`: the module with all that it imports, as the text of one plain script. */
export const pageScript = (): Plugin => ({
  name: "velmora:page-script",
  enforce: "pre",
  async load(id) {
    if (!id.endsWith(SUFFIX)) return;
    const { code, modules } = await bundle(id.slice(0, -SUFFIX.length), "iife");
    for (const file of Object.keys(modules)) this.addWatchFile(file);
    return `export default ${JSON.stringify(code)};`;
  },
});

/** Adds "preload.cjs" to a build: a sandboxed preload is one CommonJS file that requires nothing but Electron. */
export const preloadScript = (entry: string): Plugin => ({
  name: "velmora:preload-script",
  async generateBundle() {
    this.emitFile({ type: "asset", fileName: "preload.cjs", source: (await bundle(entry, "cjs")).code });
  },
});

async function bundle(entry: string, format: "iife" | "cjs") {
  const built = await build({
    configFile: false,
    logLevel: "warn",
    build: {
      write: false,
      target: "es2023",
      minify: false,
      // Of a module that lends only a function, nothing but that function becomes a part of the script.
      rolldownOptions: { treeshake: { moduleSideEffects: false }, external: ["electron"] },
      lib: { entry, formats: [format], name: "velmoraPanel" },
    },
  });
  const { output } = Array.isArray(built) ? built[0]! : (built as Extract<typeof built, { output: unknown }>);
  return output[0];
}
