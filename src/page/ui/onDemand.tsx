import { type ComponentType, type ReactNode, useEffect, useState } from "react";

/**
 * A component whose code is loaded when it is first drawn. React's own `lazy` would hold it back for 300 ms, which
 * is far longer than a local file takes. A failure to load reaches the error boundary.
 */
export function onDemand<Props extends object>(
  load: () => Promise<ComponentType<Props>>,
  meanwhile?: ReactNode,
): ComponentType<Props> {
  let Loaded: ComponentType<Props> | undefined;
  // biome-ignore lint/correctness/noComponentHookFactories: called once for each area, at the top of a module
  return function OnDemand(props) {
    const [, redraw] = useState<object>();
    const missing = !Loaded;
    useEffect(() => {
      if (!missing) return;
      load().then(
        (component) => {
          Loaded = component;
          redraw({});
        },
        (error) =>
          redraw(() => {
            throw error;
          }),
      );
    }, [missing]);
    return Loaded ? <Loaded {...props} /> : meanwhile;
  };
}
