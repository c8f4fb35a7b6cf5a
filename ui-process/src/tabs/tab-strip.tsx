/*
 * Draws the row of tabs in a window and the button that opens a new one. The store holds the tabs
 * and the current path, and clicks only dispatch actions, so a tab changes here once the store has
 * changed. For its own tab, an entry derives an icon name, a connection status and a spinner
 * state, and passes them to a nested badge, spinner and icon. The spinner is the one part with
 * memory: it keeps its last result between renders.
 */
import ButtonBase from "@mui/material/ButtonBase";
import { useEffect, useRef } from "react";
import { shallowEqual, useDispatch, useSelector } from "react-redux";
import { closeTab, currentPathSelector, openLocalTerminal, openTab } from "#shared/state/navigation.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTabWithTerminal, type TabRecord } from "#shared/state/tab-record.ts";
import { selectTabs } from "#shared/state/terminals-selectors.ts";
import { windowId } from "../base/window/window-identity.ts";
import { adaptiveTerminalColorsTokens, terminalTabTokens } from "../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { CloseIcon, PlusIcon } from "../kit/icons/interface-icons.tsx";
import { RectangleSpinner } from "../kit/icons/rectangle-spinner.tsx";
import { innerFocusRing, noDrag } from "../kit/shared-rules.ts";
import { TabConnectionBadge } from "../terminal/tab-status/tab-connection-badge.tsx";
import { getTerminalTabConnectionStatus } from "../terminal/tab-status/tab-connection-status.ts";
import {
  getTabSpinnerState,
  type SpinnerInputs,
  showTerminalSpinnersSelector,
} from "../terminal/tab-status/tab-spinner-state.ts";
import { selectTabIconType, TabIcon } from "./tab-icon.tsx";

const MIDDLE_BUTTON = 1;

/**
 * Tabs are 190 px wide and shrink as the strip fills, down to 64 px. The selected one shrinks at
 * 0.3 of that rate and stops at 110 px, so its title stays readable for longer; past these limits
 * the strip scrolls without a scrollbar. The close button is transparent until the tab is hovered
 * or the button has keyboard focus, except on the selected tab, where it is always visible.
 */
const useStyles = defineStyles()({
  strip: {
    display: "flex",
    alignItems: "center",
    gap: 4,
    minWidth: 0,
    overflowX: "auto",
    scrollbarWidth: "none",
  },
  tab: {
    position: "relative",
    display: "flex",
    flexShrink: 1,
    width: 190,
    minWidth: 64,
    height: 34,
    borderRadius: "var(--corner-radius-small-medium)",
    color: terminalTabTokens.textColor.value,
    animation: "kit-fade-in 150ms",
    transition: "background-color 0.1s, color 0.1s",
    ...noDrag,
    "&:hover": {
      background: terminalTabTokens.backgroundColorHover.value,
      color: terminalTabTokens.textColorSelected.value,
    },
    "&:not(:hover) > [data-close]:not(:focus-visible)": { opacity: 0 },
  },
  selected: {
    flexShrink: 0.3,
    minWidth: 110,
    background: terminalTabTokens.backgroundColorSelected.value,
    color: terminalTabTokens.textColorSelected.value,
    "&:hover": { background: terminalTabTokens.backgroundColorSelected.value },
    "&:not(:hover) > [data-close]": { opacity: "1 !important" },
  },
  title: {
    display: "flex",
    flex: 1,
    justifyContent: "flex-start",
    gap: 8,
    minWidth: 0,
    padding: "0 30px 0 8px",
    borderRadius: "inherit",
    cursor: "default",
    fontFamily: "inherit",
    fontSize: 14,
    fontWeight: 500,
    "&:focus-visible": innerFocusRing,
  },
  // Only around the icon, through which it would be seen.
  spinner: {
    padding: 2,
    mask: "linear-gradient(#000 0 0) content-box exclude, linear-gradient(#000 0 0)",
  },
  text: { overflow: "hidden", textOverflow: "ellipsis", whiteSpace: "nowrap" },
  close: {
    position: "absolute",
    top: 8,
    right: 8,
    width: 18,
    height: 18,
    borderRadius: 5,
    color: adaptiveTerminalColorsTokens.closeButtonText.value,
    cursor: "default",
    transition: "opacity 0.1s",
    "&:hover": {
      background: adaptiveTerminalColorsTokens.closeButtonBackground.value,
      color: adaptiveTerminalColorsTokens.closeButtonTextHover.value,
    },
    "&:focus-visible": innerFocusRing,
    "& svg": { width: 8, height: 8 },
  },
  newTab: {
    flexShrink: 0,
    width: 30,
    height: 30,
    borderRadius: "var(--corner-radius-small-medium)",
    color: adaptiveTerminalColorsTokens.tabButtonIcon.value,
    cursor: "default",
    ...noDrag,
    "&:hover": {
      background: adaptiveTerminalColorsTokens.tabButtonIconBackgroundHover.value,
      color: adaptiveTerminalColorsTokens.tabButtonIconHover.value,
    },
    "&:focus-visible": innerFocusRing,
    "& svg": { width: 14, height: 14 },
  },
});

/** The window's tabs, with the states of their connections. */
export function TabStrip() {
  const { classes } = useStyles();
  const dispatch = useDispatch();
  const tabs = useSelector((state: RootState) => selectTabs(state, windowId()));
  // A tab is selected when its id equals this path. While the path names something else, no tab is
  // marked.
  const currentPath = useSelector(currentPathSelector);
  const openNewTab = () =>
    dispatch(openLocalTerminal({ windowId: windowId(), connectionOrigin: "New Tab Button" }));
  return (
    <>
      <div className={classes.strip}>
        {tabs.map((tab) => (
          <HorizontalTab key={tab.id} tab={tab} isSelected={tab.id === currentPath} />
        ))}
      </div>
      <ButtonBase disableRipple aria-label="New tab" className={classes.newTab} onClick={openNewTab}>
        <PlusIcon />
      </ButtonBase>
    </>
  );
}

interface HorizontalTabProps {
  tab: TabRecord;
  isSelected: boolean;
}

function HorizontalTab({ tab, isSelected }: HorizontalTabProps) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const element = useRef<HTMLDivElement>(null);
  const iconType = useSelector((state: RootState) => selectTabIconType(state, tab));
  // For a tab without a terminal selectStatus builds a new object on each call. Comparing field by
  // field keeps equal results from causing a re-render after every store change.
  const status = useSelector((state: RootState) => selectStatus(state, tab), shallowEqual);
  const spinner = useSpinner({ ...status, isSelected, showSpinner: showTerminalSpinnersSelector() });
  useEffect(() => {
    // With "nearest" the strip scrolls as little as needed, and a tab that is already fully in
    // view does not move.
    if (isSelected) element.current?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [isSelected]);
  const close = () => dispatch(closeTab(tab.id));
  // The auxclick event also fires for the right button, hence the check of the button. The close
  // button is a sibling of the title button, not its child, so closing a tab does not also open
  // it.
  return (
    <div
      ref={element}
      className={cx(classes.tab, isSelected && classes.selected)}
      onAuxClick={({ button }) => button === MIDDLE_BUTTON && close()}
    >
      <ButtonBase
        disableRipple
        aria-current={isSelected ? "page" : undefined}
        title={tab.title}
        className={classes.title}
        onClick={() => dispatch(openTab(tab.id))}
      >
        <TabConnectionBadge {...status}>
          <RectangleSpinner status={spinner} className={classes.spinner}>
            <TabIcon
              type={iconType}
              isActive={isSelected}
              hasMultiplayerNotification={status.hasMultiplayerNotification}
            />
          </RectangleSpinner>
        </TabConnectionBadge>
        <span className={classes.text}>{tab.title}</span>
      </ButtonBase>
      <ButtonBase
        disableRipple
        data-close
        aria-label={`Close ${tab.title}`}
        className={classes.close}
        onClick={close}
      >
        <CloseIcon />
      </ButtonBase>
    </div>
  );
}

function selectStatus(state: RootState, tab: TabRecord) {
  // With no connection to report on, such a tab counts as connected, with nothing unread and no
  // notification.
  if (!isTabWithTerminal(tab)) {
    return {
      connectionProcess: "succeeded" as const,
      hasUnreadOutput: false,
      hasMultiplayerNotification: false,
    };
  }
  return getTerminalTabConnectionStatus({
    tab,
    allTerminals: state.terminals.all,
    multiplayerConnections: Object.values(state.multiplayer.connections),
    multiplayerProcessingConnections: state.multiplayer.connectionsInProcessing,
    workspaces: state.workspaces.all,
  });
}

/** The spinner reacts to changes only, so a re-render in between keeps its current state. */
function useSpinner(inputs: SpinnerInputs) {
  // Holds the inputs of the last change together with the state computed from them. It is a ref
  // because it is written and read within the same render; React state would need a second render
  // to show the new value.
  const shown = useRef<{ inputs: SpinnerInputs; state: ReturnType<typeof getTabSpinnerState> }>(undefined);
  const { connectionProcess, isSelected, showSpinner } = inputs;
  const last = shown.current?.inputs;
  // On the first render last is undefined, so the first comparison already counts as a change, and
  // the two after it are reached only when last exists. Other inputs do not count: new unread
  // output alone leaves the spinner as it is.
  const hasChanged =
    last?.connectionProcess !== connectionProcess ||
    last.isSelected !== isSelected ||
    last.showSpinner !== showSpinner;
  // The previous inputs go in beside the new ones, so the result can depend on the step between
  // them, such as "connecting" to "succeeded". Computing it again on an unrelated render would
  // compare "succeeded" with "succeeded" and lose that step.
  if (hasChanged) shown.current = { inputs, state: getTabSpinnerState(last, inputs) };
  const { state } = shown.current!;
  // The dot already shows that a question is waiting; a red frame would look like a failure.
  return state === undefined || state === "error" ? "none" : state;
}
