import { request as plainRequest } from "node:http";
import { request as secureRequest } from "node:https";

interface StorageRequest {
  headers: Record<string, string>;
  body?: Uint8Array;
  signal: AbortSignal;
}

export interface StorageAnswer {
  status: number;
  /** The "Range" header: what storage holds. */
  range?: string | undefined;
}

/** Storage answers with none, though it may call an empty answer so: it is a network's own, such as a hotel's sign-in page. */
export const isWebPage = (contentType: string | null | undefined) => /^text\/html/i.test(contentType ?? "");
export const NOT_STORAGE = "a web page answered in place of storage";

/** One PUT that follows no redirect. The body's memory may be used again once it has settled. */
export type StoragePut = (address: string, request: StorageRequest) => Promise<StorageAnswer>;

const SILENCE_LIMIT_MS = 60_000;

/** Not `fetch`, which copies every body twice and waits five minutes for a connection that has gone silent. */
export const putToStorage: StoragePut = (address, { headers, body, signal }) =>
  new Promise((resolve, reject) => {
    const open = new URL(address).protocol === "https:" ? secureRequest : plainRequest;
    const request = open(address, { method: "PUT", headers, signal, timeout: SILENCE_LIMIT_MS });
    request.on("timeout", () => request.destroy(new Error("the connection went silent")));
    request.on("error", reject);
    request.on("response", (answer) => {
      let isEmpty = true;
      answer.on("data", () => {
        isEmpty = false;
      });
      answer.on("error", reject).on("end", () => {
        const isStorage = answer.statusCode !== 200 || isEmpty || !isWebPage(answer.headers["content-type"]);
        if (isStorage) resolve({ status: answer.statusCode ?? 0, range: answer.headers.range });
        else reject(new Error(NOT_STORAGE));
        if (!request.writableFinished) request.destroy();
      });
    });
    request.end(body);
  });
