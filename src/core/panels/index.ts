export * from "./nativeSources.ts";
