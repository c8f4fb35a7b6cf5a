/** The visible dialog or menu that has the focus, if any. What would take the focus by itself leaves it there. */
export function getFocusedPopup(): Element | undefined {
  const popup = document.activeElement?.closest("[role=dialog], [role=menu]");
  return popup?.checkVisibility() ? popup : undefined;
}
