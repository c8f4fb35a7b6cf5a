import { useCallback, useRef, useState } from "react";

/** The open state of a menu, and a ref for its anchor element. */
export function useContextMenu<Trigger extends HTMLElement = HTMLButtonElement>() {
  const triggerRef = useRef<Trigger>(null);
  const [isOpened, setOpened] = useState(false);
  const openMenu = useCallback(() => setOpened(true), []);
  const closeMenu = useCallback(() => setOpened(false), []);
  return { triggerRef, isOpened, openMenu, closeMenu };
}
