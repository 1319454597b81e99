/** Long work on clips, such as exports. Deleting a clip ends what works on it, and quitting ends all of it. */
export class ClipWork {
  private readonly controllers = new Map<string, AbortController>();
  private hasEnded = false;

  signalOf(clipId: string): AbortSignal {
    return this.controllerOf(clipId).signal;
  }

  stop(clipId: string): void {
    this.controllerOf(clipId).abort(new Error("That clip is no longer in the library."));
  }

  stopAll(): void {
    this.hasEnded = true;
    for (const clipId of this.controllers.keys()) this.controllerOf(clipId);
  }

  private controllerOf(clipId: string): AbortController {
    const controller = this.controllers.get(clipId) ?? new AbortController();
    this.controllers.set(clipId, controller);
    if (this.hasEnded) controller.abort(new Error("Velmora was closed."));
    return controller;
  }
}
