/*
 * Sends commands to a helper as lines of JSON and keeps a promise for each until it is answered,
 * times out, cannot be written or is failed with all the others. Each of these endings goes
 * through take, which removes the entry first, so the earliest one decides and later ones find
 * nothing.
 */
import { randomUUID } from "node:crypto";
import type { Writable } from "node:stream";
import type { HelperCommand, JsonObject, NativeRequest } from "#contract/helperProtocol.ts";

interface PendingRequest {
  command: HelperCommand;
  timer: NodeJS.Timeout;
  succeed(result: JsonObject): void;
  fail(error: Error): void;
}

export interface Answer {
  id: string;
  ok: boolean;
  result: JsonObject;
  error?: string;
}

/** One line that asks the helper for something. */
export function requestLine(id: string, command: HelperCommand, payload: object): string {
  const request: NativeRequest = { id, command, payload: payload as JsonObject };
  return `${JSON.stringify(request)}\n`;
}

/** Matches the helper's answers with the requests that wait for them. */
export class PendingRequests {
  private readonly waiting = new Map<string, PendingRequest>();

  has(id: unknown): id is string {
    return typeof id === "string" && this.waiting.has(id);
  }

  /**
   * Rejects on a timeout, a failed write or an answer that is not ok. After a timeout the helper
   * may still carry out the command; its late answer is dropped.
   */
  send(command: HelperCommand, payload: object, timeoutMs: number, helper: Writable): Promise<JsonObject> {
    return new Promise((succeed, fail) => {
      const id = randomUUID();
      const timer = setTimeout(() => {
        this.take(id)?.fail(new Error(`Native command ${command} timed out after ${timeoutMs}ms.`));
      }, timeoutMs);
      // Registered before the write, so that even an immediate answer finds its request.
      this.waiting.set(id, { command, timer, succeed, fail });
      helper.write(requestLine(id, command, payload), (error) => {
        if (error)
          this.take(id)?.fail(new Error(`Could not send native command ${command}: ${error.message}`));
      });
    });
  }

  /** An answer that nobody waits for any longer is dropped. */
  settle(answer: Answer): void {
    const request = this.take(answer.id);
    if (!request) return;
    if (answer.ok) request.succeed(answer.result);
    else request.fail(new Error(answer.error ?? `Native command ${request.command} failed.`));
  }

  failAll(reason: string): void {
    // The keys are copied, so that the removals do not touch the list being walked.
    for (const id of [...this.waiting.keys()]) this.take(id)?.fail(new Error(reason));
  }

  private take(id: string): PendingRequest | undefined {
    const request = this.waiting.get(id);
    this.waiting.delete(id);
    // Without this, the timer of a settled request would run on to its end.
    clearTimeout(request?.timer);
    return request;
  }
}
