const WIDEST_TAB = 190;
const NARROWEST_TAB = 72;
const NARROWEST_ACTIVE_TAB = 110;
export const TAB_GAP = 4;
/** The plus button, or the more button in its place. */
export const END_BUTTON_SIZE = 30;

/** Tabs share the room of the strip until they are at their narrowest; then it overflows. */
export function getTabWidths(room: number, tabCount: number, hasActiveTab: boolean) {
  const free = room - END_BUTTON_SIZE - tabCount * TAB_GAP;
  const share = (width: number, count: number) =>
    Math.min(WIDEST_TAB, Math.floor(width / Math.max(1, count)));
  const even = share(free, tabCount);
  const activeWidth = Math.max(even, NARROWEST_ACTIVE_TAB);
  const rest = hasActiveTab && even < activeWidth ? share(free - activeWidth, tabCount - 1) : even;
  return {
    width: Math.max(rest, NARROWEST_TAB),
    activeWidth,
    overflows: tabCount > 1 && rest < NARROWEST_TAB,
  };
}
