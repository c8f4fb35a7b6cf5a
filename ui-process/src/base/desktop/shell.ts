import {
  PAGE_MODULE,
  type PageForShell,
  SHELL_MODULE,
  type ShellForPages,
} from "#native/desktop-shell/page-contract.ts";
import { mainLink } from "#page-bridge/main-link.ts";

/** This page's interface to the desktop shell: its window, and the menu and dialogs that the page draws itself. */
export const shell = mainLink.use<ShellForPages>(SHELL_MODULE);

export function drawForShell(page: PageForShell): void {
  mainLink.provide(PAGE_MODULE, page);
}

/** Tells the main process whether the system is set to dark, now and after every change. */
export function reportColorScheme(): void {
  const darkScheme = matchMedia("(prefers-color-scheme: dark)");
  const report = () => void shell.colorSchemeChanged(darkScheme.matches);
  darkScheme.addEventListener("change", report);
  report();
}

/** Tells the main process whether this window has the focus, which the browser does not report to it. */
export function reportFocus(): void {
  addEventListener("focus", () => void shell.focusChanged(true));
  addEventListener("blur", () => void shell.focusChanged(false));
  if (document.hasFocus()) void shell.focusChanged(true);
}
