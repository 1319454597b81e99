export { AccountApiClient } from "./api/accountApi.ts";
export { type ApiClient, checkAnswer } from "./api/apiClient.ts";
export { parseRetryAfter } from "./api/apiError.ts";
export type { CallOptions } from "./api/transport.ts";
export { answerAccountCommand } from "./commandChannel.ts";
export * from "./environment.ts";
export { COPY } from "./errors/customerTexts.ts";
export * from "./errors/desktopApiError.ts";
