import type { Dispose } from "../dispose.ts";

/** Runs `handler` once when the signal fires, or at once when it has fired already. */
export function onAbortSignal(signal: AbortSignal, handler: () => void): Dispose {
  if (signal.aborted) {
    handler();
    return () => {};
  }
  signal.addEventListener("abort", handler, { once: true });
  return () => signal.removeEventListener("abort", handler);
}
