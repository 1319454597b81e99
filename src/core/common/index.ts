export * from "./clock.ts";
export * from "./errors.ts";
export * from "./escapeHtml.ts";
export * from "./files.ts";
export * from "./lane.ts";
export * from "./logger.ts";
export * from "./parseJson.ts";
export * from "./timeLimit.ts";
