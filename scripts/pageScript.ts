import { build, type Plugin } from "vite";

const SUFFIX = "?script";

/** `import text from "./page.ts?script"`: the module with all that it imports, as the text of one plain script. */
export const pageScript = (): Plugin => ({
  name: "velmora:page-script",
  enforce: "pre",
  async load(id) {
    if (!id.endsWith(SUFFIX)) return;
    const entry = id.slice(0, -SUFFIX.length);
    const built = await build({
      configFile: false,
      logLevel: "warn",
      build: {
        write: false,
        target: "es2023",
        minify: false,
        // Of a module that only lends a function, nothing else comes along.
        rolldownOptions: { treeshake: { moduleSideEffects: false } },
        lib: { entry, formats: ["iife"], name: "velmoraPanel" },
      },
    });
    const { output } = Array.isArray(built)
      ? built[0]!
      : (built as Extract<typeof built, { output: unknown }>);
    for (const file of Object.keys(output[0].modules)) this.addWatchFile(file);
    return `export default ${JSON.stringify(output[0].code)};`;
  },
});
