import { shell } from "../../base/desktop/shell.ts";

const isMac = navigator.userAgent.includes("Macintosh");
const fullScreen = matchMedia("(display-mode: fullscreen)");

/** Reports the window's position to the main process, and keeps a class on the page while it is full screen. */
export function watchFullScreenMode(): void {
  const update = async () => {
    const { availLeft, availTop, availWidth, availHeight } = screen as Screen & Record<string, number>;
    const workArea = { x: availLeft ?? 0, y: availTop ?? 0, width: availWidth, height: availHeight };
    const state = await shell.placeChanged(workArea);
    // The main process's view of the full screen state can lag behind.
    const fillsScreen = fullScreen.matches || (state === "maximized" && !isMac);
    document.body?.classList.toggle("full-screen", fillsScreen);
  };
  addEventListener("resize", update);
  fullScreen.addEventListener("change", update);
  // Moving a window fires no event, but the pointer then re-enters the page from the title bar.
  document.documentElement.addEventListener("pointerenter", update);
  void update();
}
