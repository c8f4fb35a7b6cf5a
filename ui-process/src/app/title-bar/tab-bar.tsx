/*
 * Draws the top row of the window and links its parts through the Redux store and one context.
 * TabStrip works out whether the tabs fit and dispatches the result; TabBar reads it back to draw
 * the divider after the strip. The colour state from useTerminalTabsContext goes down to the strip
 * and the bell, and decides whether the side panel toggle is mounted. Update readiness also comes
 * from the store, through UpdateOffer.
 */
import { useMemo, useRef } from "react";
import { useDispatch, useSelector, useStore } from "react-redux";
import { isUpdateReadySelector } from "#shared/state/app-update-selectors.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isSidepanelVisibleSelector, toggleSidepanel } from "#shared/state/sidepanel.ts";
import { ShortcutTooltipTitle } from "../../base/shortcuts/key-caps.tsx";
import { useShortcutCallbacks } from "../../base/shortcuts/use-shortcut-callbacks.ts";
import { loadOnFirstUse } from "../../base/window/load-on-first-use.tsx";
import { windowId } from "../../base/window/window-identity.ts";
import { isJumpToButtonVisibleSelector } from "../../command-palette/palette-state.ts";
import { cx, defineStyles } from "../../kit/define-styles.ts";
import { createIcon } from "../../kit/icons/create-icon.tsx";
import { NotificationBell } from "../../messages/bell/notification-bell.tsx";
import { openNewTab } from "../../new-tab/open-new-tab.ts";
import { TabDragOverlay } from "../../tabs/drag/tab-drag-overlay.tsx";
import { BarButton, BarDivider } from "./bar-button.tsx";
import { SystemControls } from "./system-buttons.tsx";
import { getSystemTopBarActions, toggleMaximized } from "./system-top-bar-actions.ts";
import { useAdaptiveSystemTopBarColor, useSystemTopBarColorOverDialog } from "./system-top-bar-colors.ts";
import { TabStrip } from "./tab-strip.tsx";
import { END_BUTTON_SIZE } from "./tab-widths.ts";
import { useTerminalTabsContext } from "./terminal-tabs-context.ts";
import { VaultAndSftpTabs } from "./vault-and-sftp-tabs.tsx";

/**
 * The import sits inside the function, so update-button.tsx is not loaded together with this
 * module. UpdateOffer renders the button only after an update was ready.
 */
const AppUpdateButton = loadOnFirstUse(async () => (await import("./update-button.tsx")).AppUpdateButton);

/**
 * The inset of 0.75 is half the stroke of 1.5, so the outline just fills the frame: 0.75 + 14.5 +
 * 0.75 = 16 wide and 0.75 + 12.5 + 0.75 = 14 high. Change the stroke and these numbers together,
 * or the edge is cut off.
 */
const panelOutline = <rect x={0.75} y={0.75} width={14.5} height={12.5} rx={2.5} />;
const panelFrame = { width: 16, height: 14, stroke: "currentColor", strokeWidth: 1.5 };
const SidePanelClosedIcon = createIcon(
  "SidePanelClosedIcon",
  panelFrame,
  <>
    {panelOutline}
    <path d="M10 1v12" />
  </>,
);
const SidePanelOpenIcon = createIcon(
  "SidePanelOpenIcon",
  panelFrame,
  <>
    {panelOutline}
    <path d="M10 1.5h4.5v11H10z" fill="currentColor" />
  </>,
);

const useStyles = defineStyles()({
  bar: { display: "flex", flex: 1, alignItems: "center", alignSelf: "stretch", gap: 5, minWidth: 0 },
  // Keeps its room while it is empty, or all tabs would change their widths with the tab on screen.
  toggle: { display: "flex", flex: `0 0 ${END_BUTTON_SIZE}px` },
});

/** The top row of a primary window. The system draws the window's frame, so of its controls only the menu is here. */
export function TabBar() {
  const { classes } = useStyles();
  const store = useStore<RootState>();
  const { themeColorsState } = useTerminalTabsContext();
  const colors = cx(useAdaptiveSystemTopBarColor(), useSystemTopBarColorOverDialog());
  const actions = useMemo(() => getSystemTopBarActions(store.dispatch), [store]);
  const overflows = useSelector(isJumpToButtonVisibleSelector);
  useShortcutCallbacks({ openNewTab: () => openNewTab(store, "Shortcut") });
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the habit of every title bar
    <div
      className={classes.bar}
      onDoubleClick={({ target, currentTarget }) => {
        // Menus and tooltips are elsewhere on the page, but their events come through here.
        const isOnBar = currentTarget.contains(target as Node) && !(target as Element).closest("button");
        // Because closest looks upwards from the target, a double click on an icon inside a button
        // counts as one on the button, and leaves the window's size alone.
        if (isOnBar) toggleMaximized();
      }}
    >
      <SystemControls
        actions={actions.filter(({ actionType }) => actionType === "context-menu")}
        className={colors}
      />
      <VaultAndSftpTabs />
      <TabStrip themeColorsState={themeColorsState} />
      {overflows && <BarDivider />}
      <UpdateOffer />
      <div className={classes.toggle}>{themeColorsState === "terminal" && <SidePanelToggle />}</div>
      <NotificationBell themeColorsState={themeColorsState} />
      <TabDragOverlay />
    </div>
  );
}

/** Most windows never see an update. Once there was one, the button stays, to fade out by itself. */
function UpdateOffer() {
  const wasReady = useRef(false);
  const isReady = useSelector(isUpdateReadySelector);
  // A ref is enough here, since the selector already causes the render in which it changes. It
  // never goes back to false while this component is mounted. Returning isReady itself would
  // unmount the button at once, and its Fade could not play the exit.
  wasReady.current ||= isReady;
  return wasReady.current && <AppUpdateButton />;
}

function SidePanelToggle() {
  const dispatch = useDispatch();
  const isOpen = useSelector(isSidepanelVisibleSelector);
  const toggle = (openedFrom: string) => dispatch(toggleSidepanel({ windowId: windowId(), openedFrom }));
  // TabBar mounts this component only while themeColorsState is "terminal", so this callback is
  // registered for just that time. The shortcut and the click share one path and differ only in
  // openedFrom.
  useShortcutCallbacks({ toggleSidepanel: () => toggle("Shortcut") });
  return (
    <BarButton
      label="Side panel"
      isPressed={isOpen}
      tooltip={<ShortcutTooltipTitle title="Side panel" actionName="toggleSidepanel" />}
      onClick={() => toggle("Button")}
    >
      {isOpen ? <SidePanelOpenIcon /> : <SidePanelClosedIcon />}
    </BarButton>
  );
}
