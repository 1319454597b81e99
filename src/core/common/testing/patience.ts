/** On a busy machine everything can take ten times as long. What waits for something gives up before its test does. */
export const PATIENCE_MS = 60_000;
