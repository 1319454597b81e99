export type { ExportTrigger } from "./activity/activityFacts.ts";
export { AccountApiClient } from "./api/accountApi.ts";
export { type ApiClient, checkAnswer } from "./api/apiClient.ts";
export { parseRetryAfter } from "./api/apiError.ts";

export type { CallOptions } from "./api/transport.ts";
export * from "./environment.ts";

export * from "./errors/desktopApiError.ts";

export { publicClipPageUrl } from "./sitePages.ts";
