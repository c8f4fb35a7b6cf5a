/*
 * Shows one terminal of a split view as a tile: a header with title, status and buttons above the
 * terminal's surface. The outer component looks up the record by its id and draws nothing without
 * one, so the inner ones can count on it. Store and props decide the border, the dimming during a
 * drag and whether the surface is visible. Clicks on the header, and the actions that concern the
 * active terminal, first go through one function that activates this terminal in the store and
 * then asks the owner for the focus.
 */
import { useDraggable } from "@dnd-kit/core";
import { memo } from "react";
import { flushSync } from "react-dom";
import { useDispatch, useSelector } from "react-redux";
import { closeTerminal } from "#shared/actions/terminal.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { activateTerminal } from "#shared/state/terminals.ts";
import { getTerminal, searchTargetTerminalIdSelector } from "#shared/state/terminals-selectors.ts";
import { maximizeSplitViewConnectionFlow } from "#shared/state/workspaces.ts";
import { ShortcutTooltipTitle } from "../../../base/shortcuts/key-caps.tsx";
import { useSelectorWithWindowId } from "../../../base/window/use-selector-with-window-id.ts";
import { adaptiveTerminalColorsTokens } from "../../../kit/colors/adaptive-colors.ts";
import { themeColors, useThemeColors } from "../../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../../kit/define-styles.ts";
import { CloseIcon } from "../../../kit/icons/interface-icons.tsx";
import { Tooltip } from "../../../kit/popups/tooltip.tsx";
import { ellipsis } from "../../../kit/shared-rules.ts";
import type { ConnectionController } from "../../../sessions/connection-controller.ts";
import { MultiplayerTabWidget } from "../../../sharing/lazy-views.ts";
import { type DragItem, getOnlyTerminal, getPaneDragId } from "../../drag/drag-data.ts";
import { useDraggedItem } from "../../drag/tab-drag-drop-context.tsx";
import { getConnectionIconType } from "../../items/connection-icon-type.ts";
import { ConnectionIcon } from "../../items/connection-status-icon.tsx";
import { ignoreSecondClick, TabControl } from "../../tab-control.tsx";
import { FocusModeIcon } from "../../tab-icons.ts";
import { TerminalSurface } from "../../terminal-surface.tsx";
import { BroadcastButton } from "../broadcast-button.tsx";
import { TerminalMetaInfo } from "../terminal-meta-info.tsx";
import { getOpenQuestion } from "../terminal-status.ts";
import type { WorkspaceControls } from "../use-workspace-controls.ts";

/**
 * Sets the colour alone, at 40% strength, so that the width and style of the tile's border stay.
 */
const outline = (color: string) => ({ borderColor: `color-mix(in srgb, ${color} 40%, transparent)` });

/**
 * The states of the tile stand in rising strength, in the same order as in `cx` below. `broadcast`
 * and `focused` set the whole border and so replace the colour of `blocked` or `failed`, while
 * `searched` only makes the line dashed. The actions are folded to no width instead of being
 * removed, so that the keyboard can still reach them and unfold them. The body hides at once when
 * the connection is lost, but appears 0.2 s after it is established, because each state brings its
 * own transition.
 */
const useStyles = defineStyles<void, "actions">()((_theme, _parameters, classes) => ({
  tile: {
    position: "absolute",
    inset: 0,
    display: "flex",
    flexDirection: "column",
    border: `1px solid ${themeColors.foregroundColorA25}`,
    borderRadius: "var(--corner-radius-small-medium)",
    overflow: "clip",
    // Output in one terminal must not cause a layout of the others.
    contain: "strict",
    background: themeColors.backgroundColor,
    color: themeColors.uiColor,
    [adaptiveTerminalColorsTokens.systemIconColor.name]: "currentcolor",
    [`&:hover .${classes.actions}`]: { width: "auto", opacity: 1 },
  },
  blocked: outline("var(--universal-warning)"),
  failed: outline("var(--universal-danger)"),
  broadcast: { border: `1px dashed ${themeColors.foregroundColorA50}` },
  focused: { border: `1px solid ${themeColors.foregroundColor}`, color: themeColors.foregroundColor },
  searched: { borderStyle: "dashed" },
  dragged: { opacity: 0.5 },
  header: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 4,
    height: 30,
    padding: "0 5px",
    userSelect: "none",
  },
  icon: { display: "flex", cursor: "grab" },
  status: {
    display: "flex",
    flex: 1,
    alignItems: "center",
    gap: 8,
    minWidth: 0,
    containerType: "inline-size",
  },
  title: {
    flexShrink: 0,
    maxWidth: "60%",
    cursor: "grab",
    fontSize: 13,
    fontWeight: 500,
    ...ellipsis,
    "@container (width < 120px)": { flexShrink: 1, maxWidth: "none" },
    "@container (width < 70px)": { display: "none" },
  },
  actions: {
    display: "flex",
    flexShrink: 0,
    gap: 2,
    width: 0,
    overflow: "hidden",
    opacity: 0,
    "&:focus-within": { width: "auto", opacity: 1 },
  },
  focusMode: { "& svg": { width: 11, height: 11 } },
  close: { "& svg": { width: 9, height: 9 } },
  body: { position: "relative", flex: 1, marginTop: -4, transition: "opacity 0s 0.2s" },
  unconnected: { opacity: 0, transition: "none" },
}));

/**
 * The tile is memoized, so `controls` and `onFocusRequest` should keep their identity between
 * renders of the owner; a new object or function renders the tile again.
 */
interface TerminalTileProps {
  terminalId: string;
  /** It comes a moment after the terminal's record. */
  controller: ConnectionController | undefined;
  workspaceId: string;
  controls: WorkspaceControls;
  /** The terminal can be seen, and follows the size of its pane. */
  onScreen: boolean;
  isFocused: boolean;
  /** A maximised connection flow lies over all tiles. */
  isCovered: boolean;
  /**
   * Called after the terminal has been activated in the store; the tile does not move the focus
   * itself.
   */
  onFocusRequest: (terminalId: string) => void;
}

/** One pane of a split view: a header, by which it is dragged, above its terminal. */
export const TerminalTile = memo(function TerminalTile(props: TerminalTileProps) {
  // Selecting just this record keeps changes to other terminals from rendering this tile.
  const terminal = useSelector((state: RootState) => getTerminal(state, props.terminalId));
  return terminal && <Tile {...props} terminal={terminal} />;
});

type TileProps = TerminalTileProps & { terminal: TerminalRecord };

/**
 * Runs only with a record, so its hooks need no case for a terminal that is gone. The surface
 * waits for the controller, while the header is there from the start.
 */
function Tile(props: TileProps) {
  const { terminal, controller, controls, onScreen, isFocused, isCovered } = props;
  const { classes, cx } = useStyles();
  // The colours follow this terminal's own scheme, so neighbouring tiles can differ.
  const { terminalColors } = useThemeColors(terminal.colorScheme);
  // The search target is marked only while its tile also has the focus.
  const searchedId = useSelectorWithWindowId(searchTargetTerminalIdSelector);
  // The tile dims only for a pane drag that carries this very terminal; a drag from another group
  // leaves it as it is.
  const dragged = useDraggedItem();
  const { id, connectionProcess } = terminal;
  return (
    <section
      aria-label={terminal.title}
      aria-current={isFocused}
      data-pane={id}
      className={cx(
        terminalColors,
        classes.tile,
        getOpenQuestion(terminal) && classes.blocked,
        connectionProcess === "error" && classes.failed,
        controls.isBroadcastOn && classes.broadcast,
        isFocused && classes.focused,
        searchedId === id && isFocused && classes.searched,
        dragged?.group === "pane" && getOnlyTerminal(dragged)?.id === id && classes.dragged,
      )}
    >
      <TileHeader {...props} />
      <div className={cx(classes.body, !terminal.connectionEstablished && classes.unconnected)}>
        {controller && (
          <TerminalSurface
            controller={controller}
            scheme={terminal.colorScheme}
            onScreen={onScreen}
            isFocused={isFocused}
            isCovered={isCovered}
            isInSplitView
            terminalIsActive={connectionProcess === "succeeded"}
          />
        )}
      </div>
    </section>
  );
}

function TileHeader({ terminal, workspaceId, controls, onScreen, onFocusRequest }: TileProps) {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const { id, title } = terminal;
  // The id has to come from `getPaneDragId`, since `useHiddenDraggedPane` finds the dragged pane
  // by comparing ids made in that way.
  const { setNodeRef, listeners } = useDraggable({
    id: getPaneDragId(id),
    data: { group: "pane", title, terminals: [terminal] } satisfies DragItem,
  });
  const activate = () => {
    dispatch(activateTerminal(id));
    onFocusRequest(id);
  };
  const { isBroadcastOn, toggleBroadcast, toggleViewMode } = controls;
  // One button for two places: among the folded actions while broadcast is off, and beside them
  // while it is on. There is none unless the controls offer the toggle and the terminal is
  // connected.
  const broadcastButton = toggleBroadcast && terminal.connectionProcess === "succeeded" && (
    <BroadcastButton
      isOn={isBroadcastOn}
      onBroadcastClick={() => {
        // Makes React render the activation before the toggle runs. Otherwise both updates could
        // be batched, and the toggle would run while the page still showed the previously active
        // terminal.
        flushSync(activate);
        toggleBroadcast();
      }}
    />
  );
  // Preventing the default of the mouse press keeps it from moving the focus; the click that
  // follows still activates the terminal. That handler stands after the spread and replaces a drag
  // listener of the same name, so a drag has to start from another event. The second-click check
  // is in the capture phase to see a click before the buttons inside do.
  return (
    // biome-ignore lint/a11y: the keyboard moves between panes by shortcuts
    <header
      ref={setNodeRef}
      {...listeners}
      className={classes.header}
      onMouseDown={(event) => event.preventDefault()}
      onClickCapture={ignoreSecondClick}
      onClick={activate}
    >
      <Tooltip title={title} placement="right" describeChild disableInteractive>
        <span className={classes.icon}>
          <ConnectionIcon iconType={getConnectionIconType(terminal)} isActive />
        </span>
      </Tooltip>
      <div className={classes.status}>
        <span className={classes.title}>{title}</span>
        <TerminalMetaInfo
          terminal={terminal}
          variant="splitView"
          onShowFlow={() => {
            // The flow is maximised for the terminal that was clicked, which need not have been
            // the active one.
            activate();
            dispatch(maximizeSplitViewConnectionFlow({ workspaceId, terminalId: id }));
          }}
        />
      </div>
      {/* While it is on, every pane that it reaches shows it, also without the pointer. */}
      {isBroadcastOn && broadcastButton}
      <div className={classes.actions}>
        {!isBroadcastOn && broadcastButton}
        <TabControl
          label="Focus mode"
          tooltip={<ShortcutTooltipTitle title="Focus mode" actionName="toggleWorkspaceViewMode" />}
          className={classes.focusMode}
          onClick={() => {
            // First, or the focus view would begin with the terminal that was active before.
            activate();
            // Where the controls have no view mode to toggle, the click just activates the
            // terminal.
            toggleViewMode?.();
          }}
        >
          <FocusModeIcon />
        </TabControl>
        <TabControl label="Close pane" className={classes.close} onClick={() => dispatch(closeTerminal(id))}>
          <CloseIcon />
        </TabControl>
      </div>
      {/* Last, so that it and its menu stay in place when the pointer unfolds the other buttons. */}
      <MultiplayerTabWidget terminals={[terminal]} isCurrentTabActive={onScreen} />
    </header>
  );
}
