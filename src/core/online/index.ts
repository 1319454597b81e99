/** Puts the account, cloud and staff services together; they may import each other's front doors, never this one. */
export { type AccountGraph, buildAccountGraph, hydrateAccountGraph } from "./accountGraph.ts";
export { buildAccountBootstrapSection } from "./bootstrapSection.ts";
export { AccountChannel } from "./commandChannel.ts";
