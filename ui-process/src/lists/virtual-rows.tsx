import { useVirtualizer } from "@tanstack/react-virtual";
import { type ReactNode, useCallback, useRef } from "react";
import { defineStyles } from "../kit/define-styles.ts";

interface VirtualRowsProps<Row> {
  label: string;
  rows: readonly Row[];
  /** Keep it the same function, or all rows are laid out anew at each render. */
  keyOf: (row: Row) => string | number;
  /** What a row is expected to take until it has been drawn and measured. */
  rowHeight: number;
  children: (row: Row) => ReactNode;
}

const useStyles = defineStyles()({
  scroller: { flex: 1, minHeight: 0, padding: "5px 0", overflowX: "hidden", overflowY: "auto" },
  rows: { position: "relative", margin: 0, padding: 0, listStyle: "none" },
  row: { position: "absolute", right: 10, left: 10, paddingBottom: 2 },
});

/** A narrow list whose rows may change their height. Only the rows in sight are drawn. */
export function VirtualRows<Row>({ label, rows, keyOf, rowHeight, children }: VirtualRowsProps<Row>) {
  const { classes } = useStyles();
  const scroller = useRef<HTMLDivElement>(null);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    getItemKey: useCallback((index: number) => keyOf(rows[index]!), [keyOf, rows]),
    estimateSize: () => rowHeight,
    overscan: 5,
  });
  return (
    <div ref={scroller} className={classes.scroller}>
      <ul aria-label={label} className={classes.rows} style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ key, index, start }) => (
          <li
            key={key}
            ref={virtualizer.measureElement}
            data-index={index}
            className={classes.row}
            style={{ top: start }}
          >
            {children(rows[index]!)}
          </li>
        ))}
      </ul>
    </div>
  );
}
