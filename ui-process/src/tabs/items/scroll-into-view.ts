/** Only Chromium has this method; the standard one would also centre an element that is in view already. */
export function scrollIntoViewIfNeeded(element: Element | null | undefined): void {
  (
    element as { scrollIntoViewIfNeeded(isCentered: boolean): void } | null | undefined
  )?.scrollIntoViewIfNeeded(true);
}
