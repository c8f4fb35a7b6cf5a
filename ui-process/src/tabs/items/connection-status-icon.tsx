import { type ReactElement, useRef } from "react";
import { shallowEqual } from "react-redux";
import type { ConnectionProcess } from "#shared/state/terminal-record.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { icons } from "../../kit/icons/entity-icons.tsx";
import { RectangleSpinner } from "../../kit/icons/rectangle-spinner.tsx";
import { TabConnectionBadge } from "../../terminal/tab-status/tab-connection-badge.tsx";
import { getTabIconColors } from "../../terminal/tab-status/tab-icon-colors.ts";
import { getTabSpinnerState, type SpinnerInputs } from "../../terminal/tab-status/tab-spinner-state.ts";

const useStyles = defineStyles()({
  tile: {
    display: "grid",
    flexShrink: 0,
    placeItems: "center",
    width: 20,
    height: 20,
    borderRadius: 5,
    "& svg": { width: 12, height: 12 },
  },
  frame: { borderRadius: 7 },
  // Only a ring, since the spinner would be seen through a transparent icon.
  spinner: { padding: 2, mask: "linear-gradient(#000 0 0) content-box exclude, linear-gradient(#000 0 0)" },
});

function getEntityIconByType(type: string | ReactElement): ReactElement {
  if (typeof type !== "string") return type;
  // The name of an operating system comes from the remote host.
  const { icon: Drawing } = icons[Object.hasOwn(icons, type) ? type : "unknown"]!;
  return <Drawing />;
}

interface ConnectionIconProps {
  iconType: string | ReactElement;
  /** It is drawn on a terminal's colours, where a brand's own colour would clash. */
  isActive?: boolean;
  hasMultiplayerNotification?: boolean;
}

export function ConnectionIcon({
  iconType,
  isActive = false,
  hasMultiplayerNotification = false,
}: ConnectionIconProps) {
  const colors = getTabIconColors({ type: iconType, isActive, hasMultiplayerNotification });
  return (
    <span className={useStyles().classes.tile} style={colors}>
      {getEntityIconByType(iconType)}
    </span>
  );
}

interface ConnectionStatusIconProps extends ConnectionIconProps {
  connectionProcess?: ConnectionProcess;
  multiplayConnectionProcess?: string;
  hasUnreadOutput?: boolean;
  showSpinner?: boolean;
  enableAnimation?: boolean;
  isDetached?: boolean;
  isSelected?: boolean;
  /** Neither frame nor dot. */
  isPureIcon?: boolean;
}

/** The icon of a connection, with a frame while it connects and a dot when it needs the user. */
export function ConnectionStatusIcon({
  connectionProcess = "succeeded",
  multiplayConnectionProcess,
  hasUnreadOutput,
  showSpinner = true,
  enableAnimation = true,
  isDetached,
  isSelected = false,
  isPureIcon,
  ...iconProps
}: ConnectionStatusIconProps) {
  const { classes } = useStyles();
  const spinner = useSpinnerState({
    connectionProcess,
    multiplayConnectionProcess,
    isDetached,
    disableAnimation: !enableAnimation,
    showSpinner,
    isSelected,
  });
  const icon = <ConnectionIcon {...iconProps} />;
  if (isPureIcon) return icon;
  return (
    <RectangleSpinner
      status={spinner ?? "none"}
      className={classes.spinner}
      spinnerContainerClassName={classes.frame}
    >
      <TabConnectionBadge
        connectionProcess={connectionProcess}
        hasUnreadOutput={hasUnreadOutput}
        hasMultiplayerNotification={iconProps.hasMultiplayerNotification}
      >
        {icon}
      </TabConnectionBadge>
    </RectangleSpinner>
  );
}

/** A render with unchanged inputs keeps the state, or it would cut the one-time animation short. */
function useSpinnerState(inputs: SpinnerInputs) {
  const shown = useRef<{ inputs: SpinnerInputs; state: ReturnType<typeof getTabSpinnerState> }>(undefined);
  if (!shown.current || !shallowEqual(shown.current.inputs, inputs)) {
    shown.current = { inputs, state: getTabSpinnerState(shown.current?.inputs, inputs) };
  }
  return shown.current.state;
}
