/**
 * Only Chromium has this method. The standard one would also centre an element that is in view already, and have Tab go
 * on from the element, or from the window's beginning once the element is gone.
 */
export function scrollIntoViewIfNeeded(element: Element | null | undefined, isCentered = true): void {
  (
    element as { scrollIntoViewIfNeeded(isCentered: boolean): void } | null | undefined
  )?.scrollIntoViewIfNeeded(isCentered);
}
