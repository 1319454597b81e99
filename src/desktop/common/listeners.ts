import type { Unsubscribe } from "../shell.ts";

type Listener = (...args: never[]) => void;

/** Typed events; a listener added twice is called twice, and each unsubscribe removes its own. */
export class Listeners<Events extends { [name in keyof Events]: Listener }> {
  private readonly entries = new Set<{ event: keyof Events; listener: Listener }>();

  on<E extends keyof Events>(event: E, listener: Events[E]): Unsubscribe {
    const entry = { event, listener };
    this.entries.add(entry);
    return () => void this.entries.delete(entry);
  }

  emit<E extends keyof Events>(event: E, ...args: Parameters<Events[E]>): void {
    for (const entry of [...this.entries])
      if (entry.event === event) (entry.listener as (...values: Parameters<Events[E]>) => void)(...args);
  }
}
