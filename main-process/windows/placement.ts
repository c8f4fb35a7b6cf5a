import type { Area, Bounds } from "#native/desktop-shell/browser/browser-page.ts";
import type { ShellWindow } from "#native/desktop-shell/shell-window.ts";

type Size = Pick<Area, "width" | "height">;

/** A new window is offset by this much from the focused one, so that both title bars are visible. */
const STEP = 32;

/** On a small screen whose content is enlarged, even a window's smallest size can be too large. */
export const fitToScreen = ({ width, height }: Size, screen: Size | undefined): Size => ({
  width: Math.min(width, screen?.width ?? width),
  height: Math.min(height, screen?.height ?? height),
});

/** Places a window next to the focused one. Returns nothing if no window has the focus. */
export function placeByFocusedWindow(
  focused: Pick<ShellWindow, "place" | "workArea"> | undefined,
  minimum: Partial<Size> = {},
  maximum: Partial<Size> = {},
): Bounds | undefined {
  if (!focused?.place || !focused.workArea) return undefined;
  const { bounds } = focused.place;
  const area = focused.workArea;
  const within = (size: number, least = 0, most = Number.POSITIVE_INFINITY) =>
    Math.min(Math.max(size, least), most);
  const wanted = {
    width: within(bounds.width, minimum.width, maximum.width),
    height: within(bounds.height, minimum.height, maximum.height),
  };
  const { width, height } = fitToScreen(wanted, area);
  return {
    x: placeOnAxis(bounds.x, width, area.x, area.width),
    y: placeOnAxis(bounds.y, height, area.y, area.height),
    width,
    height,
  };
}

/** A step further than the focused window; back at the start of the screen when it would stick out. */
function placeOnAxis(focusedStart: number, size: number, areaStart: number, areaSize: number): number {
  const start = Math.max(focusedStart, areaStart) + STEP;
  return start + size <= areaStart + areaSize ? start : areaStart;
}
