/*
 * Catches an error thrown while its children render and draws a crash screen in their place. React
 * passes the error to `getDerivedStateFromError`, and the state it returns sends the next `render`
 * down the failure branch. Errors in event handlers and timers do not come this way.
 */
import { Component, type ReactNode } from "react";
import "./rendererErrorBoundary.css";

interface Guard {
  /**
   * An object, so that a failure with an empty message still counts as one.
   */
  failure?: { message: string };
}

/** Replaces the whole page once drawing has failed; only a reload starts afresh. */
export class RendererErrorBoundary extends Component<{ children: ReactNode }, Guard> {
  override state: Guard = {};

  static getDerivedStateFromError(error: unknown): Guard {
    return { failure: { message: error instanceof Error ? error.message : String(error ?? "") } };
  }

  override render() {
    const { failure } = this.state;
    if (!failure) return this.props.children;
    return (
      <div className="crash-screen" role="alert">
        <h1>Velmora hit an error and stopped drawing</h1>
        <p>
          Your clips and recordings are untouched - this is the window, not your media. Reloading usually
          brings it straight back.
        </p>
        <pre>{failure.message}</pre>
        <button type="button" onClick={() => location.reload()}>
          Reload
        </button>
      </div>
    );
  }
}
