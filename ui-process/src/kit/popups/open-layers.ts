import { type RefObject, useEffect, useRef } from "react";

/** What hangs open in the window, the latest last: a menu's sub-menus, or the list of a field in a popover. */
const openLayers: Element[] = [];

interface OutsidePressOptions {
  isActive: boolean;
  onPress: () => void;
  /** Whether the press may reach what lies under the pointer. */
  letsThrough: (target: Element) => boolean;
}

/** Tells of presses that are meant neither for a layer nor for one that was opened from it. */
export function useOutsidePress(layerRef: RefObject<Element | null>, options: OutsidePressOptions): void {
  const latest = useRef(options);
  latest.current = options;

  useEffect(() => {
    const layer = layerRef.current;
    if (!layer) return;
    openLayers.push(layer);
    const listen = (event: PointerEvent) => {
      const { isActive, onPress, letsThrough } = latest.current;
      const target = event.target as Element;
      const ownLayers = openLayers.slice(openLayers.indexOf(layer));
      if (!isActive || ownLayers.some((open) => open.contains(target))) return;
      if (!letsThrough(target)) swallowPress(event);
      onPress();
    };
    window.addEventListener("pointerdown", listen, { capture: true });
    return () => {
      openLayers.splice(openLayers.indexOf(layer), 1);
      window.removeEventListener("pointerdown", listen, { capture: true });
    };
  }, [layerRef]);
}

/** Keeps a press, and the click that it ends in, from whatever lies under the pointer. */
function swallowPress(press: PointerEvent): void {
  const swallow = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
  };
  swallow(press);
  window.addEventListener("click", swallow, { capture: true });
  const stop = () => setTimeout(() => window.removeEventListener("click", swallow, { capture: true }));
  window.addEventListener("pointerup", stop, { once: true });
  window.addEventListener("pointercancel", stop, { once: true });
}
