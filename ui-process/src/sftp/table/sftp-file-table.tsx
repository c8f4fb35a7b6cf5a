import { keyframes } from "@emotion/react";
import { useEffect, useMemo, useRef, useState } from "react";
import { useSelector } from "react-redux";
import type { RootState } from "#shared/state/root-reducer.ts";
import { useViewState } from "../../base/events/view-state.ts";
import { Button, CircularProgress, defineStyles } from "../../kit/index.ts";
import { SftpPanelHeader } from "../header/sftp-panel-header.tsx";
import { HEADER_HEIGHT, ROW_HEIGHT } from "./columns.ts";
import { FileActionsMenu } from "./file-actions-menu.tsx";
import { FileGrid, type MenuPosition } from "./file-grid.tsx";
import { filterEntries, parentEntry, sortEntries } from "./shown-rows.ts";
import { type TableOwners, useFileActions } from "./use-file-actions.ts";
import { useSelection } from "./use-selection.ts";

const appear = keyframes({ from: { opacity: 0, visibility: "hidden" } });

const useStyles = defineStyles()({
  table: { position: "relative", flex: 1, minHeight: 0 },
  loader: {
    position: "absolute",
    inset: 0,
    zIndex: 2,
    display: "flex",
    flexDirection: "column",
    gap: 16,
    alignItems: "center",
    justifyContent: "center",
    background: "var(--sftp-loader-overlay)",
    color: "var(--text-accent)",
    // Most folders are listed before it would show.
    animation: "kit-fade-in 150ms 200ms both",
  },
  // For what takes unusually long.
  stop: { animation: `${appear} 150ms 3s both` },
  empty: {
    position: "absolute",
    inset: `${HEADER_HEIGHT + 2 * ROW_HEIGHT}px 0 auto`,
    color: "var(--text-secondary)",
    fontSize: 14,
    textAlign: "center",
    pointerEvents: "none",
  },
});

const noTransition = { enter: 0, exit: 0 };

/** The body of a connected panel: its header, and the entries of its current folder. */
export function SftpFileTable(owners: TableOwners) {
  const { panel, browser } = owners;
  const { classes } = useStyles();
  const { path, entries, hasParentDirectory, isLoading } = useViewState(browser.state);
  const { sortBy, sortDirection, showHiddenFiles } = useSelector((state: RootState) => state.sftp);
  const [filter, setFilter] = useState({ path, text: "" });
  if (filter.path !== path) setFilter({ path, text: "" });

  const sorting = useMemo(() => ({ sortBy, sortDirection }), [sortBy, sortDirection]);
  const sorted = useMemo(() => sortEntries(entries, sorting), [entries, sorting]);
  const found = useMemo(
    () => filterEntries(sorted, filter.text, showHiddenFiles),
    [sorted, filter.text, showHiddenFiles],
  );
  const rows = useMemo(
    () => (hasParentDirectory ? [parentEntry, ...found] : found),
    [hasParentDirectory, found],
  );

  const selection = useSelection(rows, path);
  const actions = useFileActions(owners, selection);
  const [menuPosition, setMenuPosition] = useState<MenuPosition>();
  const grid = useRef<HTMLDivElement>(null);
  const focusGrid = (focusVisible?: boolean) => grid.current?.focus({ preventScroll: true, focusVisible });
  // The card or the connection flow that had the focus has just gone.
  useEffect(() => {
    if (document.activeElement === document.body) focusGrid(false);
  }, []);

  return (
    <>
      <SftpPanelHeader
        panel={panel}
        browser={browser}
        searchValue={filter.text}
        onSearch={(text) => setFilter({ path, text })}
        actions={actions.allActions}
        onLeave={() => focusGrid()}
      />
      <div className={classes.table}>
        <FileGrid
          ref={grid}
          panelId={panel.id}
          {...{ path, rows, sorting, selection, isLoading }}
          onOpen={actions.open}
          onGoUp={() => hasParentDirectory && actions.open(parentEntry)}
          onDelete={actions.remove}
          onContextMenu={setMenuPosition}
        />
        {found.length === 0 && (
          <div className={classes.empty}>
            {filter.text ? "No results found" : "Nothing to show in this folder"}
          </div>
        )}
        {isLoading && (
          <div className={classes.loader}>
            <CircularProgress size={28} aria-label="Loading" />
            <Button size="medium" className={classes.stop} onClick={() => browser.stop()}>
              Stop
            </Button>
          </div>
        )}
      </div>
      <FileActionsMenu
        groups={actions.contextActions}
        open={menuPosition !== undefined}
        anchorReference="anchorPosition"
        anchorPosition={menuPosition}
        transitionDuration={noTransition}
        listProps={{ id: `${panel.id}-context-menu` }}
        onClose={() => setMenuPosition(undefined)}
      />
    </>
  );
}
