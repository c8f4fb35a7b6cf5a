import { useDroppable } from "@dnd-kit/core";
import { SortableContext, verticalListSortingStrategy } from "@dnd-kit/sortable";
import { memo, useMemo, useRef } from "react";
import { useDispatch, useSelector } from "react-redux";
import { closeTerminal } from "#shared/actions/terminal.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { reconnectTerminal } from "#shared/state/terminal-connection.ts";
import { activateTerminal, updateTerminalTitle } from "#shared/state/terminals.ts";
import { getTerminal } from "#shared/state/terminals-selectors.ts";
import { isDarkModeSelector } from "#shared/state/ui.ts";
import { ShortcutTooltipTitle } from "../../../base/shortcuts/key-caps.tsx";
import { useSelectorWithWindowId } from "../../../base/window/use-selector-with-window-id.ts";
import { terminalTabTokens } from "../../../kit/colors/adaptive-colors.ts";
import { themeColors } from "../../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../../kit/define-styles.ts";
import { useColoredScrollbar } from "../../../kit/hooks/use-scrollbar.ts";
import { MultiplayerTabWidget } from "../../../sharing/lazy-views.ts";
import { DraftTab, useDraft } from "../../drag/draft-tab.tsx";
import { TERMINAL_LIST_AREA_ID } from "../../drag/drag-data.ts";
import { SortableTab } from "../../drag/sortable-tab.tsx";
import { type TabHandlers, TabListContext } from "../../items/tab-list-context.ts";
import { TerminalTabItem } from "../../items/terminal-tab-item.tsx";
import { useTabContextMenu } from "../../items/use-tab-context-menu.tsx";
import { ignoreSecondClick, TabControl } from "../../tab-control.tsx";
import { SplitViewIcon } from "../../tab-icons.ts";
import {
  selectShownTerminal,
  selectThemeColorsState,
  useAdaptiveTerminalColors,
} from "../../theme-colors-state.ts";
import { BroadcastButton } from "../broadcast-button.tsx";
import { TerminalMetaInfo } from "../terminal-meta-info.tsx";
import type { WorkspaceControls } from "../use-workspace-controls.ts";
import type { WorkspaceViewProps } from "../workspace-tab-screen.tsx";

const ITEM_HEIGHT = 48;
const ITEM_GAP = 4;
const narrowWindow = "@media (max-width: 900px)";

const useStyles = defineStyles()({
  panel: {
    display: "flex",
    flexDirection: "column",
    flexShrink: 0,
    width: 300,
    borderRight: `1px solid ${terminalTabTokens.backgroundColorHover.value}`,
    background: themeColors.backgroundColor,
    color: terminalTabTokens.textColor.value,
    [narrowWindow]: { width: 120 },
  },
  besideFlow: { background: "var(--cf-main-background)" },
  toolbar: {
    "--tab-control-size": "30px",
    display: "flex",
    alignItems: "center",
    justifyContent: "flex-end",
    gap: 4,
    padding: "4px 10px 8px 18px",
    [narrowWindow]: { "--tab-control-size": "24px" },
  },
  title: { flex: 1, fontSize: 14, fontWeight: 500, [narrowWindow]: { display: "none" } },
  count: { opacity: 0.5 },
  list: {
    "--draft-room": `0, ${ITEM_HEIGHT + ITEM_GAP}px`,
    display: "flex",
    flex: 1,
    flexDirection: "column",
    gap: ITEM_GAP,
    margin: 0,
    padding: "0 10px 10px",
    overflowX: "hidden",
    overflowY: "auto",
    containerType: "inline-size",
    [narrowWindow]: { padding: "0 4px 4px" },
  },
  draft: { display: "grid", gridTemplateColumns: "100%", height: ITEM_HEIGHT },
  unread: {
    flexShrink: 0,
    width: 6,
    height: 6,
    borderRadius: "50%",
    background: "var(--universal-informative)",
  },
});

/** The terminals of a workspace, under a toolbar. */
export function FocusViewTerminalList({
  tabId,
  workspace,
  controls,
  activeTerminalId,
}: WorkspaceViewProps & { activeTerminalId: string | undefined }) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const ids = workspace.orderedTerminalIds;
  const themeColorsState = useSelectorWithWindowId(selectThemeColorsState);
  const colors = useAdaptiveTerminalColors({ isDarkMode: useSelector(isDarkModeSelector), themeColorsState });
  const listElement = useRef<HTMLUListElement>(null);
  const colorScheme = useSelectorWithWindowId(selectShownTerminal)?.colorScheme;
  const scrollbar = useColoredScrollbar(listElement, { colorScheme });
  const { setNodeRef } = useDroppable({ id: TERMINAL_LIST_AREA_ID });
  const draft = useDraft("workspace");
  const { onOpenMenu, menu } = useTabContextMenu(tabId);

  const list = useMemo(() => {
    const handlers: TabHandlers = {
      onActiveTabChange(id) {
        dispatch(activateTerminal(id));
      },
      onClose: (id) => dispatch(closeTerminal(id)),
      onTitleChange: (terminalId, title) => dispatch(updateTerminalTitle({ terminalId, title })),
      onRetry: (terminalId) =>
        dispatch(reconnectTerminal({ terminalId, connectionOrigin: "Reconnect Button" })),
      onContextMenu: onOpenMenu,
    };
    return { handlers, themeColorsState, isScrolling: false };
  }, [dispatch, onOpenMenu, themeColorsState]);

  return (
    <div
      ref={setNodeRef}
      className={cx(colors, classes.panel, themeColorsState === "connectionFlow" && classes.besideFlow)}
    >
      <FocusViewToolbar connectionsCount={ids.length} controls={controls} />
      <TabListContext value={list}>
        <ul ref={listElement} aria-label="Terminals" className={cx(classes.list, scrollbar.className)}>
          <SortableContext items={ids} strategy={verticalListSortingStrategy}>
            {ids.map((id, index) => (
              <FocusViewTerminalItem
                key={id}
                terminalId={id}
                isSelected={id === activeTerminalId}
                isBroadcastOn={controls.isBroadcastOn}
                makesRoom={draft !== undefined && index >= draft.index}
              />
            ))}
          </SortableContext>
          {draft && <DraftTab draft={draft} className={classes.draft} />}
        </ul>
      </TabListContext>
      {menu}
    </div>
  );
}

function FocusViewToolbar({
  connectionsCount,
  controls,
}: {
  connectionsCount: number;
  controls: WorkspaceControls;
}) {
  const { classes } = useStyles();
  const { isBroadcastOn, toggleBroadcast, toggleViewMode } = controls;
  return (
    <div className={classes.toolbar} onClickCapture={ignoreSecondClick}>
      <span className={classes.title}>
        Terminals <span className={classes.count}>• {connectionsCount}</span>
      </span>
      {toggleViewMode && (
        <TabControl
          label="Split view"
          tooltip={<ShortcutTooltipTitle title="Split view" actionName="toggleWorkspaceViewMode" />}
          tooltipPlacement="right"
          onClick={toggleViewMode}
        >
          <SplitViewIcon />
        </TabControl>
      )}
      {toggleBroadcast && (
        <BroadcastButton workspaceControl isOn={isBroadcastOn} onBroadcastClick={toggleBroadcast} />
      )}
    </div>
  );
}

interface FocusViewTerminalItemProps {
  terminalId: string;
  isSelected: boolean;
  isBroadcastOn: boolean;
  makesRoom: boolean;
}

const FocusViewTerminalItem = memo(function FocusViewTerminalItem({
  terminalId,
  makesRoom,
  ...flags
}: FocusViewTerminalItemProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const terminal = useSelector((state: RootState) => getTerminal(state, terminalId));
  if (!terminal) return null;
  const { title, isEditingTitle, isMultiplayer, hasUnreadOutput } = terminal;
  const terminals = [terminal];
  return (
    <SortableTab id={terminalId} data={{ group: "workspace", title, terminals }} makesRoom={makesRoom}>
      <TerminalTabItem
        {...flags}
        tabId={terminalId}
        title={title}
        terminals={terminals}
        terminalTabPlace="workspace"
        isEditingTitle={isEditingTitle}
        subtitle={
          <TerminalMetaInfo
            terminal={terminal}
            variant="focusView"
            onShowFlow={() => dispatch(activateTerminal(terminalId))}
          />
        }
      >
        {(flags.isSelected || isMultiplayer) && (
          <MultiplayerTabWidget terminals={terminals} isCurrentTabActive />
        )}
        {hasUnreadOutput && <span role="status" aria-label="Unread output" className={classes.unread} />}
      </TerminalTabItem>
    </SortableTab>
  );
});
