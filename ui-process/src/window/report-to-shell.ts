import { SHELL_MODULE, type ShellForPages } from "#native/desktop-shell/shell-for-pages.ts";
import { mainLink } from "../../../page-bridge/main-link.ts";

export const shell = mainLink.use<ShellForPages>(SHELL_MODULE);

/** Tells main what the browser doesn't: whether this window has the focus, and where it stands. */
export function reportWindowToShell(): void {
  addEventListener("focus", () => void shell.focusChanged(true));
  addEventListener("blur", () => void shell.focusChanged(false));
  if (document.hasFocus()) void shell.focusChanged(true);
  watchFullScreenMode();
}

/** Keeps a class on the page while its window fills the screen. */
function watchFullScreenMode(): void {
  const report = async () => {
    const {
      availLeft = 0,
      availTop = 0,
      availWidth,
      availHeight,
    } = screen as Screen & {
      availLeft?: number;
      availTop?: number;
    };
    const area = { x: availLeft, y: availTop, width: availWidth, height: availHeight };
    const state = await shell.placeChanged(area);
    const fillsScreen =
      state === "fullscreen" || (state === "maximized" && !navigator.platform.startsWith("Mac"));
    document.body?.classList.toggle("full-screen", fillsScreen);
  };
  addEventListener("resize", report);
  // Moving a window raises no event, but the pointer comes back from its title bar.
  document.documentElement.addEventListener("pointerenter", report);
  void report();
}
