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
  // The title bar lies above the window's place, and could not be reached beyond the top of the screen.
  const y = placeOnAxis(bounds.y, height, area.y, area.height, STEP);
  return {
    x: placeOnAxis(bounds.x, width, area.x, area.width),
    y,
    width,
    height: Math.min(height, area.y + area.height - y),
  };
}

/** A step further than the focused window; back towards the start of the screen when it would stick out. */
function placeOnAxis(focusedStart: number, size: number, areaStart: number, areaSize: number, room = 0) {
  const start = Math.max(focusedStart, areaStart);
  const isWithin = start + STEP + size <= areaStart + areaSize;
  return isWithin ? start + STEP : Math.min(start, areaStart + room);
}
