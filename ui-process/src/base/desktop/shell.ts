import {
  PAGE_MODULE,
  type PageForShell,
  SHELL_MODULE,
  type ShellForPages,
} from "#native/desktop-shell/page-contract.ts";
import { mainLink } from "#page-bridge/main-link.ts";

/** What stands around this page: its window, and the system's menu and dialogs that a page draws itself. */
export const shell = mainLink.use<ShellForPages>(SHELL_MODULE);

export function drawForShell(page: PageForShell): void {
  mainLink.provide(PAGE_MODULE, page);
}

/** Tells main what the browser doesn't: whether this window has the focus. */
export function reportFocus(): void {
  addEventListener("focus", () => void shell.focusChanged(true));
  addEventListener("blur", () => void shell.focusChanged(false));
  if (document.hasFocus()) void shell.focusChanged(true);
}
