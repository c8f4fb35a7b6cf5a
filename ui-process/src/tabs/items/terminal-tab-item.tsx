import { type ReactNode, useContext } from "react";
import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import type { TerminalRecord } from "#shared/state/terminal-record.ts";
import { themeColors } from "../../kit/colors/terminal-theme-colors.tsx";
import { defineStyles } from "../../kit/define-styles.ts";
import { ReconnectIcon } from "../../kit/icons/interface-icons.tsx";
import {
  connectionProcessFromTerminals,
  mapTerminal,
} from "../../terminal/tab-status/tab-connection-status.ts";
import { showTerminalSpinnersSelector } from "../../terminal/tab-status/tab-spinner-state.ts";
import { TabControl } from "../tab-control.tsx";
import { BroadcastIcon } from "../tab-icons.ts";
import { getConnectionIconType } from "./connection-icon-type.ts";
import { ConnectionStatusIcon } from "./connection-status-icon.tsx";
import { inNarrowTab, TabItem, type TabItemProps } from "./tab-item.tsx";
import { TabListContext } from "./tab-list-context.ts";

const useStyles = defineStyles()({
  broadcast: { display: "flex", flexShrink: 0, color: themeColors.foregroundColor },
  reconnect: {
    "& svg": { width: 18, height: 18 },
    // There the tab's name needs the room.
    [inNarrowTab]: { minWidth: 14, marginLeft: -2, "& svg": { width: 14, height: 14 } },
  },
});

interface TerminalTabItemProps extends Omit<TabItemProps, "icon" | "tooltipPlacement"> {
  terminals: readonly TerminalRecord[];
  customIcon?: string;
  /** "workspace" for the list of a focus view. */
  terminalTabPlace?: "horizontal" | "workspace";
  isBroadcastOn?: boolean;
  /** It is the preview of what is being dragged. */
  isDetached?: boolean;
  /** Rendered before the children, and stays when the reconnect button takes their place. */
  notice?: ReactNode;
}

/** A tab item that shows the status of its terminals. */
export function TerminalTabItem({
  terminals,
  customIcon,
  terminalTabPlace = "horizontal",
  isBroadcastOn,
  isDetached,
  notice,
  hasMultiplayerNotification,
  children,
  ...itemProps
}: TerminalTabItemProps) {
  const { classes } = useStyles();
  const list = useContext(TabListContext);
  const isInStrip = terminalTabPlace === "horizontal";
  const connectionProcess = connectionProcessFromTerminals(terminals);
  const multiplayConnectionProcess = useSelector((state: RootState) =>
    selectSharingProcess(state, terminals),
  );
  const hasFailed = connectionProcess === "error";
  const isInProgress = connectionProcess === "connecting" || connectionProcess === "blocked";
  const icon = (
    <ConnectionStatusIcon
      iconType={customIcon ?? getConnectionIconType(terminals.length === 1 ? terminals[0] : undefined)}
      isActive={list?.themeColorsState !== "vaultTab"}
      connectionProcess={connectionProcess}
      multiplayConnectionProcess={multiplayConnectionProcess}
      hasUnreadOutput={terminals.some(({ hasUnreadOutput }) => hasUnreadOutput)}
      hasMultiplayerNotification={hasMultiplayerNotification}
      showSpinner={showTerminalSpinnersSelector()}
      isDetached={isDetached}
      isSelected={itemProps.isSelected}
      isPureIcon={!isInStrip}
    />
  );
  return (
    <TabItem
      {...itemProps}
      icon={icon}
      hasMultiplayerNotification={hasMultiplayerNotification && !isInProgress}
      tooltipPlacement={isInStrip ? "bottom" : "right"}
    >
      {isBroadcastOn && connectionProcess === "succeeded" && (
        <span role="status" aria-label="Broadcast indicator" className={classes.broadcast}>
          <BroadcastIcon />
        </span>
      )}
      {hasFailed && isInStrip && !isDetached && (
        <TabControl
          label="reconnect-tab"
          className={classes.reconnect}
          onClick={() => list?.handlers.onRetry(itemProps.tabId)}
        >
          <ReconnectIcon />
        </TabControl>
      )}
      {notice}
      {!hasFailed && children}
    </TabItem>
  );
}

/** The sharing status of the terminals; nothing when none is shared. */
export function selectSharingProcess({ multiplayer }: RootState, terminals: readonly TerminalRecord[]) {
  const shared = Object.values(multiplayer.connections);
  const processes = terminals.map(
    (terminal) =>
      mapTerminal(terminal, shared, multiplayer.connectionsInProcessing).multiplayConnectionProcess,
  );
  return processes.includes("connecting") ? "connecting" : processes.find(Boolean);
}
