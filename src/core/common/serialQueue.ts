/** Runs jobs one at a time, in the order they were handed over; a failed job stops none behind it. */
export class SerialQueue {
  private tail: Promise<unknown> = Promise.resolve();

  run<T>(job: () => Promise<T>): Promise<T> {
    const result = this.tail.then(() => job());
    this.tail = result.catch(() => {});
    return result;
  }
}
