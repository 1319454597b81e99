import type { FastifyRequest } from "fastify";
import type { Account } from "./accounts.ts";
import type { ServiceClock } from "./clock.ts";
import { Refusal } from "./refusal.ts";

const RETRY_WINDOW_MS = 10 * 60_000;

/** Answers a repeated request as it answered the first, without doing its work again. */
export class IdempotencyKeys {
  private readonly answers = new Map<string, { request: string; answer: unknown; endsAt: number }>();

  constructor(private readonly clock: ServiceClock) {}

  /**
   * A refusal is not remembered, and the same key with another request is refused. A repeated answer is the first one,
   * even when what it describes is gone by now.
   */
  once<T>(account: Account | undefined, { headers, url, body }: FastifyRequest, work: () => T): T {
    if (!headers["idempotency-key"])
      throw new Refusal(400, "invalid_request", "An Idempotency-Key is required.");
    const key = `${account?.id} ${headers["idempotency-key"]}`;
    const request = `${url} ${JSON.stringify(body)}`;
    const known = this.answers.get(key);
    if (known && known.endsAt > this.clock.now()) {
      if (known.request === request) return known.answer as T;
      throw new Refusal(409, "idempotency_conflict", "This key was used for another request.");
    }
    const answer = work();
    this.answers.set(key, {
      request,
      answer: structuredClone(answer),
      endsAt: this.clock.now() + RETRY_WINDOW_MS,
    });
    return answer;
  }
}
