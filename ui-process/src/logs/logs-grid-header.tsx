/*
 * Draws the sticky header of the logs table, with one control for the order by date and one for
 * bookmarks. Both read the sorting from the store and dispatch the changed value, so the header
 * keeps no state and sorts nothing itself.
 */
import ButtonBase from "@mui/material/ButtonBase";
import { useDispatch, useSelector } from "react-redux";
import { type LogsSorting, setLogsSorting } from "#shared/state/sorting.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { focusRing } from "../kit/shared-rules.ts";
import { DirectionIcon, FilledBookmarkIcon, OutlinedBookmarkIcon } from "./log-icons.tsx";
import { logsGrid } from "./logs-grid.ts";
import { logsSortingSelector } from "./logs-selectors.ts";

/**
 * The list also uses this as its scroll padding, so that a row brought into view by the focus does
 * not end up under the sticky header.
 */
export const HEADER_HEIGHT = 55;

/**
 * The head is a block and its row a grid, so the widths come from logsGrid and not from the
 * browser's table layout. That keeps the titles in line with the rows, which use the same columns.
 */
const useStyles = defineStyles()({
  head: { display: "block", position: "sticky", top: 0, zIndex: 1 },
  header: {
    ...logsGrid,
    alignItems: "center",
    height: HEADER_HEIGHT,
    paddingTop: 10,
    background: "var(--entity-grid-background)",
    color: "var(--text-secondary)",
    fontSize: 14,
    fontWeight: 500,
    "& > th": { padding: "0 15px", fontWeight: "inherit", textAlign: "left" },
  },
  control: {
    gap: 6,
    margin: "0 -8px",
    padding: "4px 8px",
    borderRadius: "var(--corner-radius-medium)",
    cursor: "default",
    font: "inherit",
    "&:hover": { background: "var(--list-hover)", color: "var(--text-primary)" },
    "&:focus-visible": focusRing,
  },
  flipped: { transform: "scaleY(-1)" },
});

/** The titles of the columns, with the two controls of the order. */
export function LogsGridHeader() {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  const sorting = useSelector(logsSortingSelector);
  // Makes the click handler for one field. The action carries that field alone, and any value
  // other than "asc" turns into "asc".
  const toggle = (key: keyof LogsSorting) => () =>
    dispatch(setLogsSorting({ [key]: sorting[key] === "asc" ? "desc" : "asc" }));
  // Ascending dates run from the oldest log to the newest, and the arrow is then flipped to point
  // up.
  const isOldestFirst = sorting.date === "asc";
  // For bookmarks "asc" means that they come first, which the filled icon and the pressed state
  // show.
  const areBookmarksFirst = sorting.bookmarks === "asc";
  return (
    <thead className={classes.head}>
      <tr className={classes.header}>
        <th scope="col" aria-sort={isOldestFirst ? "ascending" : "descending"}>
          <ButtonBase className={classes.control} onClick={toggle("date")}>
            Date
            <DirectionIcon className={cx(isOldestFirst && classes.flipped)} />
          </ButtonBase>
        </th>
        <th scope="col">User</th>
        <th scope="col">Host</th>
        <th scope="col">
          <ButtonBase
            className={classes.control}
            aria-pressed={areBookmarksFirst}
            onClick={toggle("bookmarks")}
          >
            Saved
            {areBookmarksFirst ? <FilledBookmarkIcon /> : <OutlinedBookmarkIcon />}
          </ButtonBase>
        </th>
      </tr>
    </thead>
  );
}
