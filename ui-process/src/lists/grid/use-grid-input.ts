import { type RefObject, useEffect, useEffectEvent } from "react";

interface GridInput {
  /** Tells whether the grid has a use for the key. */
  handleKey(event: KeyboardEvent): boolean;
  selectAll(): void;
}

/**
 * Brings a grid its keys and the menu's "Select All": while it has the focus, or nothing at all has. Beside an open form
 * it must have the focus: a button that disappears when it is pressed leaves the form's next keys without one. Only
 * Escape still closes the form.
 */
export function useGridInput(
  gridRef: RefObject<HTMLElement | null>,
  onScreen: boolean,
  isFormOpen: boolean,
  input: GridInput,
): void {
  const isMeant = (key?: string) => {
    const grid = gridRef.current;
    if (!grid) return false;
    if (document.activeElement === grid) return true;
    return document.activeElement === document.body && (!isFormOpen || key === "Escape") && isOnTop(grid);
  };
  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (!event.key || !isMeant(event.key)) return;
    const wasOnBody = document.activeElement === document.body;
    if (wasOnBody && event.key === "Tab") return;
    // Unless the key has sent the focus elsewhere, the following ones come here, too.
    if (input.handleKey(event) && document.activeElement === document.body) {
      gridRef.current?.focus({ preventScroll: true });
    }
  });
  const onSelectAll = useEffectEvent(() => isMeant() && input.selectAll());

  useEffect(() => {
    if (!onScreen) return;
    const listening = new AbortController();
    const { signal } = listening;
    document.addEventListener("keydown", onKeyDown, { signal });
    addEventListener("vellmar:selectAll", onSelectAll, { signal });
    return () => listening.abort();
  }, [onScreen]);
}

/** A dialog or a panel that covers the grid keeps the keys from it, also when it has lost the focus. */
function isOnTop(grid: HTMLElement): boolean {
  const { left, top } = grid.getBoundingClientRect();
  return grid.contains(document.elementFromPoint(left + 10, top + 10));
}
