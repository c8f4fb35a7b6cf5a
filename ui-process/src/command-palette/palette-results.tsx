import { useVirtualizer } from "@tanstack/react-virtual";
import { useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { shallowEqual, useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { isTabWithTerminal, type TabRecord } from "#shared/state/tab-record.ts";
import { throttle } from "#shared/throttle.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { useAutohideScrollbar } from "../kit/hooks/use-scrollbar.ts";
import type { Combobox } from "../kit/selectors/use-combobox.ts";
import { ellipsis } from "../kit/shared-rules.ts";
import { selectTabIconType } from "../tabs/items/connection-icon-type.ts";
import { ConnectionIcon, ConnectionStatusIcon } from "../tabs/items/connection-status-icon.tsx";
import { getTerminalTabConnectionStatus } from "../terminal/tab-status/tab-connection-status.ts";
import { showTerminalSpinnersSelector } from "../terminal/tab-status/tab-spinner-state.ts";
import {
  countItems,
  DIVIDER_HEIGHT,
  END_SPACE,
  getCommandPaletteListHeight,
  ITEM_HEIGHT,
  type PaletteGroup,
  rowAt,
  TITLE_HEIGHT,
} from "./palette-groups.ts";

const useStyles = defineStyles()({
  list: { overflowX: "hidden", overflowY: "auto" },
  rows: { position: "relative" },
  row: { position: "absolute", top: 0, right: 10, left: 10 },
  divider: { height: 1, margin: `${(DIVIDER_HEIGHT - 1) / 2}px 0`, background: "var(--palette-line)" },
  heading: {
    height: TITLE_HEIGHT,
    padding: "0 8px",
    color: "var(--palette-secondary)",
    fontSize: 12,
    lineHeight: "22px",
  },
  item: {
    display: "flex",
    alignItems: "center",
    gap: 10,
    height: ITEM_HEIGHT,
    padding: "0 8px",
    borderRadius: "var(--corner-radius-small-medium)",
    fontSize: 14,
    "&[aria-selected=true]": { background: "var(--row-highlighted)" },
  },
  title: { ...ellipsis, whiteSpace: "pre" },
});

interface PaletteResultsProps {
  combobox: Combobox;
  groups: readonly PaletteGroup[];
  /** The list goes back to its first row whenever this changes. */
  query: string;
  isJumpTo: boolean;
  isOverTerminal: boolean;
}

/** The rows of the palette; only those in view are drawn. */
export function PaletteResults({ combobox, groups, query, isJumpTo, isOverTerminal }: PaletteResultsProps) {
  const selected = combobox.highlighted;
  const { classes, cx } = useStyles();
  const list = useRef<HTMLDivElement>(null);
  const scrollbar = useAutohideScrollbar(list);
  const height = getCommandPaletteListHeight(groups, useWindowHeight(), isJumpTo);
  const count = countItems(groups);
  const groupStarts = groups.map((_, index) => countItems(groups.slice(0, index)));
  const virtualizer = useVirtualizer({
    count,
    getScrollElement: () => list.current,
    estimateSize: (position) =>
      ITEM_HEIGHT + (groupStarts.includes(position) ? TITLE_HEIGHT + (position > 0 ? DIVIDER_HEIGHT : 0) : 0),
    // A new function has the rows measured anew, which they need when a heading has moved.
    getItemKey: useCallback((position: number) => position, [groupStarts.join()]),
    initialRect: { width: 0, height },
    paddingEnd: END_SPACE,
    overscan: 3,
  });
  const isPointed = useRef(false);
  const shownQuery = useRef<string>(undefined);
  useLayoutEffect(() => {
    // "Jump to" begins at the first tab, and the others stand below it.
    const align = query === shownQuery.current ? "auto" : "start";
    shownQuery.current = query;
    // A row that the pointer has selected is in view; scrolling would bring the next one under the pointer.
    if (selected === 0 && !isPointed.current) list.current!.scrollTop = 0;
    else if (!isPointed.current) virtualizer.scrollToIndex(selected, { align });
    isPointed.current = false;
  }, [selected, query, virtualizer]);

  return (
    <div
      ref={list}
      {...combobox.listProps}
      role="listbox"
      aria-label="Results"
      className={cx(classes.list, scrollbar)}
      style={{ height }}
    >
      <div className={classes.rows} style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => {
          const { item, heading } = rowAt(groups, index)!;
          return (
            <div key={index} className={classes.row} style={{ transform: `translateY(${start}px)` }}>
              {heading && index > 0 && <div className={classes.divider} />}
              {heading && <div className={classes.heading}>{heading}</div>}
              <div
                {...combobox.getOptionProps(index)}
                className={classes.item}
                onPointerMove={() => {
                  isPointed.current ||= index !== selected;
                }}
              >
                {item.action === "JUMP_TO_TAB" && item.tab ? (
                  <TabStatusIcon key={item.path} tab={item.tab} isActive={isOverTerminal} />
                ) : (
                  <ConnectionIcon iconType={item.icon ?? ""} isActive={item.action !== "NEW_CONNECTION"} />
                )}
                <span className={classes.title}>{item.title}</span>
              </div>
            </div>
          );
        })}
      </div>
    </div>
  );
}

function TabStatusIcon({ tab, isActive }: { tab: TabRecord; isActive: boolean }) {
  const iconType = useSelector((state: RootState) => selectTabIconType(state, tab));
  const status = useSelector(
    ({ terminals, multiplayer, workspaces }: RootState) =>
      isTabWithTerminal(tab)
        ? getTerminalTabConnectionStatus({
            tab,
            allTerminals: terminals.all,
            multiplayerConnections: Object.values(multiplayer.connections),
            multiplayerProcessingConnections: multiplayer.connectionsInProcessing,
            workspaces: workspaces.all,
          })
        : undefined,
    shallowEqual,
  );
  return (
    <ConnectionStatusIcon
      {...status}
      iconType={iconType}
      isActive={isActive}
      showSpinner={showTerminalSpinnersSelector()}
    />
  );
}

const RESIZE_INTERVAL_MS = 300;

function useWindowHeight(): number {
  const [height, setHeight] = useState(innerHeight);
  useEffect(() => {
    const measure = throttle(() => setHeight(innerHeight), RESIZE_INTERVAL_MS);
    addEventListener("resize", measure);
    return () => {
      measure.cancel();
      removeEventListener("resize", measure);
    };
  }, []);
  return height;
}
