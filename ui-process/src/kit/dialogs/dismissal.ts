import { createContext, useContext, useEffect, useRef } from "react";
import type { Dispose } from "#shared/dispose.ts";

/** Subscribes to the event that makes open questions obsolete. The window decides which event that is. */
export const DismissalContext = createContext<(dismiss: () => void) => Dispose>(() => () => {});

/** Closes a question when the window dismisses all open ones. */
export function useDismissal(onClose: () => void): void {
  const subscribe = useContext(DismissalContext);
  const latestOnClose = useRef(onClose);
  latestOnClose.current = onClose;
  useEffect(() => subscribe(() => latestOnClose.current()), [subscribe]);
}
