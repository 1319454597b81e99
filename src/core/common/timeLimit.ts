/** Passes on what the promise settles to, or fails with `late`, an error or its message, when that takes too long. */
export function withTimeLimit<T>(
  promise: Promise<T>,
  milliseconds: number,
  late: string | Error,
): Promise<T> {
  return new Promise((resolve, reject) => {
    const fail = () => reject(typeof late === "string" ? new Error(late) : late);
    const timer = setTimeout(fail, milliseconds).unref();
    promise.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** Passes on what the work settles to, or fails as soon as the signal triggers, which may be before it begins. */
export function untilAborted<T>(work: () => Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    signal.throwIfAborted();
    const fail = () => reject(signal.reason);
    signal.addEventListener("abort", fail);
    work()
      .then(resolve, reject)
      .finally(() => signal.removeEventListener("abort", fail));
  });
}
