/** The element of the page in which all dialogs stand, the latest on top. */
export const dialogHost = (): Element | null => document.querySelector("#global-modal");
