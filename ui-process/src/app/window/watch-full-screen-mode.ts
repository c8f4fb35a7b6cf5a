import { shell } from "../../base/desktop/shell.ts";

const isMac = navigator.userAgent.includes("Macintosh");
const fullScreen = matchMedia("(display-mode: fullscreen)");

/** Tells main where the window stands, and keeps a class on the page while it fills the screen. */
export function watchFullScreenMode(): void {
  const update = async () => {
    const { availLeft, availTop, availWidth, availHeight } = screen as Screen & Record<string, number>;
    const workArea = { x: availLeft ?? 0, y: availTop ?? 0, width: availWidth, height: availHeight };
    const state = await shell.placeChanged(workArea);
    // What main hears of a full screen can lag behind.
    const fillsScreen = fullScreen.matches || (state === "maximized" && !isMac);
    document.body?.classList.toggle("full-screen", fillsScreen);
  };
  addEventListener("resize", update);
  fullScreen.addEventListener("change", update);
  // Moving a window raises no event, but then the pointer comes back from the title bar.
  document.documentElement.addEventListener("pointerenter", update);
  void update();
}
