export { answerAccountCommand } from "./commandChannel.ts";
export * from "./environment.ts";
