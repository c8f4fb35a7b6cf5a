import { type RefObject, useEffect, useRef } from "react";

/** The open popups of the window, the latest last: a menu's sub-menus, or a field's list inside a popover. */
const openLayers: Element[] = [];

interface OutsidePressOptions {
  isActive: boolean;
  onPress: () => void;
  /** Whether the press may reach what lies under the pointer. */
  letsThrough: (target: Element) => boolean;
}

/** Reports presses outside a layer and outside all layers that were opened from it. */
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

/** Keeps a press, and the resulting click, from reaching the element under the pointer. */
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
