/*
 * Chooses and draws the icon of a tab. A selector reduces the tab and its first terminal to an
 * icon name, and the component looks that name up in the shared icon table and takes its colours
 * from the tab's state.
 */
import type { RootState } from "#shared/state/root-reducer.ts";
import { isWorkspaceTab, type TabRecord } from "#shared/state/tab-record.ts";
import { selectTerminalsByTab } from "#shared/state/terminals-selectors.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { icons } from "../kit/icons/entity-icons.tsx";
import { getTabIconColors } from "../terminal/tab-status/tab-icon-colors.ts";

const useStyles = defineStyles()({
  icon: {
    display: "grid",
    placeItems: "center",
    width: 20,
    height: 20,
    borderRadius: 5,
    "& svg": { width: 14, height: 14 },
  },
});

/** The name of the icon that shows what a tab is connected to. */
export function selectTabIconType(state: RootState, tab: TabRecord): string {
  if (isWorkspaceTab(tab)) return "workspace";
  const terminal = selectTerminalsByTab(state, tab)[0];
  if (!terminal) return "new-tab";
  const { connectionProtocol, osName } = terminal;
  // The protocol wins over the operating system when both have an icon. If neither has one, the
  // result is "host".
  if (connectionProtocol && connectionProtocol in icons) return connectionProtocol;
  return osName && osName in icons ? osName : "host";
}

interface TabIconProps {
  type: string;
  isActive: boolean;
  hasMultiplayerNotification: boolean;
}

export function TabIcon(props: TabIconProps) {
  const { classes } = useStyles();
  // A name that is not in the table leaves this undefined, and the span is then drawn without a
  // picture.
  const Drawing = icons[props.type]?.icon;
  return (
    <span className={classes.icon} style={getTabIconColors(props)}>
      {Drawing && <Drawing />}
    </span>
  );
}
