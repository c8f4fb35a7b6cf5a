import { useDispatch } from "react-redux";
import { type SftpSorting, setSftpSorting } from "#shared/state/sftp.ts";
import { DownArrowIcon, defineStyles } from "../../kit/index.ts";
import { ellipsis, innerFocusRing } from "../../kit/shared-rules.ts";
import { HEADER_HEIGHT, sftpTableColumns } from "./columns.ts";

const useStyles = defineStyles()({
  row: {
    position: "sticky",
    top: 0,
    zIndex: 1,
    display: "flex",
    height: HEADER_HEIGHT,
    padding: "0 10px",
    // The headers cover the upper end of the list's focus frame, and draw it themselves.
    boxShadow: "inset 1px 1px var(--focus-frame, transparent), inset 0 -1px var(--border-light)",
    background: "var(--entity-list-background)",
    boxSizing: "border-box",
  },
  cell: { display: "flex", minWidth: 0 },
  button: {
    display: "flex",
    flex: 1,
    alignItems: "center",
    gap: 6,
    minWidth: 0,
    padding: "0 0 0 10px",
    border: "none",
    borderRadius: "var(--corner-radius-small)",
    background: "none",
    color: "var(--text-secondary)",
    font: "inherit",
    fontSize: 12,
    fontWeight: 500,
    "&:hover": { color: "var(--text-primary)" },
    "&:focus-visible": innerFocusRing,
  },
  sorted: { color: "var(--text-primary)" },
  label: ellipsis,
  arrow: { flexShrink: 0, transition: "rotate 0.15s" },
  ascending: { rotate: "180deg" },
});

export function ColumnHeaders({ sorting }: { sorting: SftpSorting }) {
  const { classes, cx } = useStyles();
  const dispatch = useDispatch();
  return (
    // biome-ignore lint/a11y/useSemanticElements lint/a11y/useFocusableInteractive: the grid's rows are positioned freely
    <div role="row" aria-rowindex={1} className={classes.row}>
      {sftpTableColumns.map(({ label, sortBy, style }) => {
        const direction = sortBy === sorting.sortBy ? sorting.sortDirection : undefined;
        const sortDirection = direction === "ascending" ? "descending" : "ascending";
        return (
          // biome-ignore lint/a11y/useSemanticElements lint/a11y/useFocusableInteractive: its button takes the focus
          <div
            key={sortBy}
            role="columnheader"
            aria-sort={direction}
            data-column={sortBy}
            className={classes.cell}
            style={style}
          >
            <button
              type="button"
              className={cx(classes.button, direction && classes.sorted)}
              onClick={() => dispatch(setSftpSorting({ sortBy, sortDirection }))}
            >
              <span className={classes.label}>{label}</span>
              {direction && (
                <DownArrowIcon
                  className={cx(classes.arrow, direction === "ascending" && classes.ascending)}
                />
              )}
            </button>
          </div>
        );
      })}
    </div>
  );
}
