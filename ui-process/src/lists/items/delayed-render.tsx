import { type ReactNode, useEffect, useState } from "react";

/** Shows its content once it has stood for `delay` milliseconds: what only scrolls past is never built. */
export function DelayedRender({ delay, children }: { delay: number; children: ReactNode }) {
  const [isDue, setDue] = useState(false);
  useEffect(() => {
    const timer = setTimeout(() => setDue(true), delay);
    return () => clearTimeout(timer);
  }, [delay]);
  return isDue && children;
}
