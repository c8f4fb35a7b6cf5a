/*
 * Lays out the window's terminal tabs in one scrollable row and ends it with a plus or a more
 * button. The tab list, the tabs just closed and a dragged draft together give a count;
 * getTabWidths turns that and the measured room into widths, which reach the tabs as CSS
 * variables. The same result says whether the row overflows, which picks the end button, turns on
 * the edge fades and is dispatched for TabBar. Tabs get their handlers through TabListContext, and
 * closing has to go through useClosingPlaceholders for the widths to hold still.
 */
import { useDroppable } from "@dnd-kit/core";
import { horizontalListSortingStrategy, SortableContext } from "@dnd-kit/sortable";
import { useEffect, useLayoutEffect, useMemo, useRef } from "react";
import { shallowEqual, useDispatch, useSelector, useStore } from "react-redux";
import { reconnectTab } from "#shared/actions/terminal.ts";
import { CommandPaletteFilter } from "#shared/records/list-constants.ts";
import { currentPathSelector, openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { selectTabs } from "#shared/state/terminals-selectors.ts";
import { ShortcutTooltipTitle } from "../../base/shortcuts/key-caps.tsx";
import { useSelectorWithWindowId } from "../../base/window/use-selector-with-window-id.ts";
import { windowId } from "../../base/window/window-identity.ts";
import {
  requestCommandPaletteToggle,
  trackCommandPaletteJumpToButtonState,
} from "../../command-palette/palette-state.ts";
import type { ThemeColorsState } from "../../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { useSize } from "../../kit/hooks/use-size.ts";
import { MoreIcon, PlusIcon } from "../../kit/icons/interface-icons.tsx";
import { scrollIntoViewIfNeeded } from "../../kit/scroll-into-view.ts";
import { openNewTab } from "../../new-tab/open-new-tab.ts";
import { DraftTab, useDraft } from "../../tabs/drag/draft-tab.tsx";
import { TAB_STRIP_AREA_ID } from "../../tabs/drag/drag-data.ts";
import { HorizontalTab } from "../../tabs/items/horizontal-tab.tsx";
import { type TabHandlers, TabListContext } from "../../tabs/items/tab-list-context.ts";
import { getTabShortcutIndex } from "../../tabs/items/tab-shortcuts.tsx";
import { useTabContextMenu } from "../../tabs/items/use-tab-context-menu.tsx";
import { changeTabTitle } from "../../tabs/tab-actions.ts";
import { TabConnectionBadge } from "../../terminal/tab-status/tab-connection-badge.tsx";
import { overallTerminalTabsConnectionStatusSelector } from "../../terminal/tab-status/tab-connection-status.ts";
import { BarButton, BarDivider } from "./bar-button.tsx";
import { getTabWidths, TAB_GAP } from "./tab-widths.ts";
import { useClosingPlaceholders } from "./use-closing-placeholders.ts";
import { useFullScreenPointerGuard } from "./use-full-screen-pointer-guard.ts";
import { useTabsScrollState } from "./use-tabs-scroll-state.ts";

/**
 * Black parts of the mask stay visible and transparent ones fade out, so the ends given as
 * "transparent" dissolve over 24px while those given as "#000" stay solid.
 */
const fade = (start: string, end: string) => ({
  mask: `linear-gradient(to right, ${start}, #000 24px, #000 calc(100% - 24px), ${end})`,
});

/**
 * The keys none, start, end and both are looked up with the scroll position, so they must match
 * the values of Overflow.
 */
const useStyles = defineStyles()({
  area: { display: "flex", flex: 1, alignItems: "center", alignSelf: "stretch", minWidth: 0 },
  strip: {
    "--draft-room": `calc(var(--tab-width) + ${TAB_GAP}px), 0`,
    display: "flex",
    minWidth: 0,
    margin: 0,
    padding: 0,
    overflowX: "auto",
    overflowY: "hidden",
    scrollbarWidth: "none",
  },
  none: {},
  start: fade("transparent", "#000"),
  end: fade("#000", "transparent"),
  both: fade("transparent", "transparent"),
  tab: { width: "var(--tab-width)", marginRight: TAB_GAP, container: "tab / inline-size" },
  activeTab: { width: "var(--active-tab-width)" },
  placeholder: { flexShrink: 0, listStyle: "none" },
  shrinking: { transition: "width 0.2s" },
});

/** The window's own tabs, and the button that opens a new one or finds a hidden one. */
export function TabStrip({ themeColorsState }: { themeColorsState: ThemeColorsState }) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const tabs = useSelectorWithWindowId(selectTabs);
  const currentPath = useSelector(currentPathSelector);
  const ids = useMemo(() => tabs.map(({ id }) => id), [tabs]);
  // A draft counts as one more tab, and the tabs from draft.index onwards get makesRoom. The room
  // in --draft-room is one ordinary tab with its gap: 89px for a width of 85.
  const draft = useDraft("horizontal");
  // Tabs must close through this function. Dispatching closeTab directly would leave no
  // placeholder, and the other tabs would change their widths under the pointer.
  const { close, placeholders, isClosing } = useClosingPlaceholders(tabs);
  const { onOpenMenu, menu } = useTabContextMenu();

  const { sizeObserverRef: area, width: room } = useSize();
  const { setNodeRef: setDropArea } = useDroppable({ id: TAB_STRIP_AREA_ID });
  // The size observer owns the ref of this element, so the same node is handed to the drop area
  // separately. A layout effect does so before the first paint.
  useLayoutEffect(() => setDropArea(area.current), [setDropArea, area]);
  // Closed tabs go on counting until their placeholders are cleared. With 5 tabs and one just
  // closed, 4 + 1 is still 5, and no width changes.
  const count = tabs.length + placeholders.active + placeholders.right + (draft ? 1 : 0);
  // Before the first measurement there is no room to go by, and the window's width stands in for
  // it; a room of 0 would give the narrowest tabs and an overflow. In a room of 500 with an active
  // tab, 5 tabs have 450 to share: 90 each is too little for the active one, which takes 110 and
  // leaves the others 85. With 6 tabs the others would get 67, so they stay at 72 and the strip
  // overflows.
  const { width, activeWidth, overflows } = getTabWidths(
    room || innerWidth,
    count,
    ids.includes(currentPath),
  );
  // One list item holds the room of all closed tabs. With widths of 110 and 85, a closed active
  // tab and one other need 114 + 89 = 203px. This room appears at once, because the transition is
  // off while isClosing is true; when the closings are cleared it shrinks to 0 over 0.2s.
  const placeholderWidth =
    placeholders.active * (activeWidth + TAB_GAP) + placeholders.right * (width + TAB_GAP);

  const strip = useRef<HTMLUListElement>(null);
  // The product is not the exact width of the content, as it leaves out gaps and the wider active
  // tab. It serves as a signal to measure again when tabs are added, removed or resized.
  const { scrollPosition, isScrolling } = useTabsScrollState(strip, count * width);
  useFullScreenPointerGuard(strip);
  // A strip that gets narrower must not hide the tab on screen.
  useEffect(() => scrollIntoViewIfNeeded(strip.current?.querySelector("li:has([aria-current])")), [room]);
  // The divider after the strip belongs to TabBar, a parent that can't see the widths worked out
  // here, so the overflow goes up through the store.
  useEffect(() => {
    dispatch(trackCommandPaletteJumpToButtonState({ isJumpToButtonVisible: overflows }));
  }, [overflows, dispatch]);

  // This object is a context value, so a new one renders every tab that reads the context. Keep
  // its dependencies stable; a handler created anew on each render would undo the memo.
  const list = useMemo(() => {
    const handlers: TabHandlers = {
      onActiveTabChange: (id) => dispatch(openTab(id)),
      onClose: close,
      onTitleChange: (tabId, title) => dispatch(changeTabTitle({ tabId, title })),
      onRetry: (tabId) => dispatch(reconnectTab({ tabId, connectionOrigin: "Reconnect Button" })),
      onContextMenu: onOpenMenu,
    };
    return { handlers, themeColorsState, isScrolling };
  }, [dispatch, close, onOpenMenu, themeColorsState, isScrolling]);

  return (
    <>
      {tabs.length > 0 && <BarDivider />}
      <div ref={area} className={classes.area}>
        <TabListContext value={list}>
          <ul
            ref={strip}
            aria-label="Tabs"
            className={cx(classes.strip, overflows && classes[scrollPosition])}
            style={{ "--tab-width": `${width}px`, "--active-tab-width": `${activeWidth}px` }}
          >
            <SortableContext items={ids} strategy={horizontalListSortingStrategy}>
              {tabs.map((tab, index) => (
                <HorizontalTab
                  key={tab.id}
                  tab={tab}
                  isSelected={tab.id === currentPath}
                  shortcutIndex={getTabShortcutIndex(index, tabs.length)}
                  makesRoom={draft !== undefined && index >= draft.index}
                  className={cx(classes.tab, tab.id === currentPath && classes.activeTab)}
                />
              ))}
            </SortableContext>
            {draft && <DraftTab draft={draft} className={classes.tab} />}
            <li
              aria-hidden
              className={cx(classes.placeholder, !isClosing && classes.shrinking)}
              style={{ width: placeholderWidth }}
            />
          </ul>
        </TabListContext>
        {overflows ? <TabsMoreButton /> : <NewTabButton />}
      </div>
      {menu}
    </>
  );
}

function NewTabButton() {
  const store = useStore<RootState>();
  return (
    <BarButton
      label="New tab"
      tooltip={<ShortcutTooltipTitle title="New tab" actionName="newTab" />}
      onClick={() => {
        // The listener below is added when this click has already passed the capture phase of the
        // window, so it waits for the next one. That next click uses it up in any case: with a
        // detail of 1 it goes through, with 2 it is stopped.
        openNewTab(store, "Add Connection Button");
        // The second click of a double click would hit what now lies under the pointer, such as the new tab's close button.
        addEventListener("click", (event) => event.detail > 1 && event.stopPropagation(), {
          capture: true,
          once: true,
        });
      }}
    >
      <PlusIcon />
    </BarButton>
  );
}

/** Carries the dot of the tab that needs the user most, which may be scrolled out of view. */
function TabsMoreButton() {
  const dispatch = useDispatch();
  // The status is compared field by field, so a new object with the same values does not render
  // the button again on unrelated store changes.
  const status = useSelector(
    (state: RootState) => overallTerminalTabsConnectionStatusSelector(state, windowId()),
    shallowEqual,
  );
  const openPalette = () =>
    dispatch(
      requestCommandPaletteToggle({
        isOpen: true,
        filter: CommandPaletteFilter.JUMP_TO,
        commandPaletteStateChangedVia: "Click",
      }),
    );
  return (
    <TabConnectionBadge {...status} variant="moreButton">
      <BarButton
        label="More tabs"
        tooltip={<ShortcutTooltipTitle title="Jump to" actionName="jumpTo" />}
        onClick={openPalette}
      >
        <MoreIcon />
      </BarButton>
    </TabConnectionBadge>
  );
}
