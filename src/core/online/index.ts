/** Puts the account, cloud and staff services together. They may import each other's `index.ts`, but never this one. */
export { type AccountGraph, buildAccountGraph, hydrateAccountGraph } from "./accountGraph.ts";
export { buildAccountBootstrapSection } from "./bootstrapSection.ts";
export { AccountChannel } from "./commandChannel.ts";
