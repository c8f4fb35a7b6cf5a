/** The element that contains all dialogs, the latest on top. */
export const dialogHost = (): Element | null => document.querySelector("#global-modal");
