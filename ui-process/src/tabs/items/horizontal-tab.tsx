import { memo } from "react";
import { shallowEqual, useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTabWithTerminal, isWorkspaceTab, type TabRecord } from "#shared/state/tab-record.ts";
import { selectTerminalsByTab } from "#shared/state/terminals-selectors.ts";
import { defineStyles } from "../../kit/define-styles.ts";
import { MultiplayerTabWidget } from "../../sharing/lazy-views.ts";
import { SortableTab } from "../drag/sortable-tab.tsx";
import { selectTabIconType } from "./connection-icon-type.ts";
import { ConnectionIcon } from "./connection-status-icon.tsx";
import { inNarrowTab, TabItem } from "./tab-item.tsx";
import { TerminalTabItem } from "./terminal-tab-item.tsx";
import { WorkspaceTabNotice } from "./workspace-tab-notice.tsx";

const useStyles = defineStyles()({
  count: {
    flexShrink: 0,
    minWidth: 18,
    padding: "0 4px",
    borderRadius: 9,
    background: "color-mix(in srgb, currentcolor 15%, transparent)",
    fontSize: 11,
    lineHeight: "18px",
    textAlign: "center",
    [inNarrowTab]: { display: "none" },
  },
});

interface HorizontalTabProps {
  tab: TabRecord;
  isSelected: boolean;
  shortcutIndex: number | undefined;
  /** It steps aside for a terminal that would be dropped before it. */
  makesRoom: boolean;
  className?: string;
}

/** One of the window's own tabs in the strip. */
export const HorizontalTab = memo(function HorizontalTab({
  tab,
  isSelected,
  shortcutIndex,
  makesRoom,
  className,
}: HorizontalTabProps) {
  const { classes } = useStyles();
  const terminals = useSelector((state: RootState) => selectTerminalsByTab(state, tab), shallowEqual);
  const iconType = useSelector((state: RootState) => selectTabIconType(state, tab));
  const { id, title } = tab;
  const item = { tabId: id, title, isSelected, shortcutIndex };
  return (
    <SortableTab
      id={id}
      data={{ group: "horizontal", title, terminals, customIcon: iconType }}
      makesRoom={makesRoom}
      className={className}
    >
      {isTabWithTerminal(tab) ? (
        <TerminalTabItem
          {...item}
          terminals={terminals}
          customIcon={iconType}
          isEditingTitle={tab.isEditingTitle}
          hasMultiplayerNotification={tab.hasMultiplayerNotification}
          notice={isWorkspaceTab(tab) && <WorkspaceTabNotice tab={tab} isSelected={isSelected} />}
        >
          {/* A workspace on screen has a widget for each of its terminals. */}
          {!(isWorkspaceTab(tab) && isSelected) && (
            <MultiplayerTabWidget terminals={terminals} isCurrentTabActive={isSelected} />
          )}
          {isWorkspaceTab(tab) && <span className={classes.count}>{terminals.length}</span>}
        </TerminalTabItem>
      ) : (
        <TabItem {...item} icon={<ConnectionIcon iconType={iconType} />} />
      )}
    </SortableTab>
  );
});
