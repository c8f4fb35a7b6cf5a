/*
 * Attaches a handler to the document or the window while a component is mounted, and removes it on
 * unmount.
 */
import { type DependencyList, useLayoutEffect } from "react";

function useEventListener(
  target: EventTarget,
  handler: (event: never) => void,
  dependencies: DependencyList,
  eventName: string,
): void {
  // The handler is not a dependency itself: until a listed one changes, the old closure stays
  // attached. Callers must therefore list whatever their handler reads.
  useLayoutEffect(() => {
    target.addEventListener(eventName, handler as EventListener);
    return () => target.removeEventListener(eventName, handler as EventListener);
  }, [eventName, ...dependencies]);
}

export function useDocumentEventListener<Name extends keyof DocumentEventMap>(
  handler: (event: DocumentEventMap[Name]) => void,
  dependencies: DependencyList,
  eventName: Name,
): void {
  useEventListener(document, handler, dependencies, eventName);
}

export function useWindowEventListener<Name extends keyof WindowEventMap>(
  handler: (event: WindowEventMap[Name]) => void,
  dependencies: DependencyList,
  eventName: Name,
): void {
  useEventListener(window, handler, dependencies, eventName);
}
