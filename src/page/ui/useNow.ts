import { useLayoutEffect, useState } from "react";

/** The time in milliseconds. It is read at every interval while the component is shown, and at once when it is again. */
export function useNow(intervalMs = 500): number {
  const [now, setNow] = useState(Date.now);
  useLayoutEffect(() => {
    const read = () => setNow(Date.now());
    read();
    const timer = setInterval(read, intervalMs);
    return () => clearInterval(timer);
  }, [intervalMs]);
  return now;
}
