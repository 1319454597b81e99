import { useLayoutEffect, useState } from "react";

/** The time in milliseconds, read anew at every interval while the component is on screen, and when it is back there. */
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
