import { createContext, type RefObject, useContext, useEffect, useRef } from "react";

/** The element that a connection flow is drawn in. */
export const FlowFrameContext = createContext<RefObject<HTMLElement | null> | null>(null);

/**
 * Hears the keys that are meant for this flow: those pressed in it, or where nothing has the focus. Beside it there may
 * be fields, lists and other flows, and what is pressed there must not accept a host key here.
 */
export function useFlowKeys(
  isActive: boolean,
  handleKey: (event: KeyboardEvent) => void,
  ownFrame?: RefObject<HTMLElement | null>,
): void {
  const surrounding = useContext(FlowFrameContext);
  const frame = ownFrame ?? surrounding;
  const latest = useRef(handleKey);
  latest.current = handleKey;
  useEffect(() => {
    if (!isActive) return;
    const listen = (event: KeyboardEvent) => {
      if (event.defaultPrevented) return;
      const isElsewhere = event.target !== document.body && !frame?.current?.contains(event.target as Node);
      if (!isElsewhere) latest.current(event);
    };
    addEventListener("keydown", listen);
    return () => removeEventListener("keydown", listen);
  }, [isActive, frame]);
}
