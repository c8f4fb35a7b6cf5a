import { type RefObject, useLayoutEffect, useMemo, useRef } from "react";
import { flushSync } from "react-dom";
import { useForceUpdate } from "../../kit/hooks/small-hooks.ts";

const OVERSCAN_ROWS = 5;
const BOTTOM_PADDING = 10;

interface Rows {
  readonly columns: number;
  readonly rows: number;
  rowHeight(row: number): number;
}

/**
 * Finds the rows that a scroller of the given height has in view. Other lists leave that to a library, which also
 * measures rows; a grid knows the heights, and every window would load 45 KB of script for it at its start.
 */
export function useRowsInView(scroller: RefObject<HTMLElement | null>, height: number, layout: Rows) {
  const redraw = useForceUpdate();
  const scrollTop = useRef(0);

  /** Where each row begins, and at the end where the last one ends. */
  const tops = useMemo(() => {
    const sums = [0];
    for (let row = 0; row < layout.rows; row++) sums.push(sums[row]! + layout.rowHeight(row));
    return sums;
  }, [layout]);

  const totalHeight = tops.at(-1)! + BOTTOM_PADDING;

  // In more columns there are fewer rows. What is in view stays there, as when a form beside the grid closes.
  const { columns } = layout;
  const former = useRef({ columns, totalHeight });
  if (columns !== former.current.columns) scrollTop.current *= totalHeight / former.current.totalHeight;
  former.current = { columns, totalHeight };
  useLayoutEffect(() => {
    if (scroller.current) scroller.current.scrollTop = scrollTop.current;
  }, [columns]);

  const rowAt = (y: number) => tops.findLastIndex((top) => top <= y);
  const findRange = () => {
    // When the rows become fewer, the browser scrolls back to the last ones, but reports that only a frame later.
    const viewTop = Math.max(0, Math.min(scrollTop.current, totalHeight - height));
    return {
      first: Math.max(0, rowAt(viewTop) - OVERSCAN_ROWS),
      end: height > 0 ? Math.min(layout.rows, rowAt(viewTop + height) + 1 + OVERSCAN_ROWS) : 0,
    };
  };
  const { first, end } = findRange();

  return {
    totalHeight,
    rowsInView: tops.slice(first, end).map((top, position) => ({ row: first + position, top })),

    onScroll() {
      scrollTop.current = scroller.current!.scrollTop;
      const next = findRange();
      // Drawn any later, the rows would leave an empty place for a moment.
      if (next.first !== first || next.end !== end) flushSync(redraw);
    },

    /** Scrolls no further than it takes to show the whole row. */
    reveal(row: number) {
      const element = scroller.current;
      if (!element || row >= layout.rows) return;
      const top = tops[row]!;
      const lowest = Math.min(top, tops[row + 1]! - height);
      if (element.scrollTop < lowest) element.scrollTop = lowest;
      else if (element.scrollTop > top) element.scrollTop = top;
    },
  };
}
