import { createContext, type RefObject, useContext, useEffect, useRef } from "react";

/** The element that a connection flow is drawn in. */
export const FlowFrameContext = createContext<RefObject<HTMLElement | null> | null>(null);

/**
 * Listens for the keys meant for this flow: those pressed inside it, or while nothing has the focus. A key pressed
 * in a neighbouring field, list or flow must not accept a host key here.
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
