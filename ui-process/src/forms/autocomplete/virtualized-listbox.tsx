/*
 * Shows the rows of an autocomplete field in a scrolling list, drawing those near the visible
 * part. The virtualizer works out which indexes are needed and where they start, getRow supplies
 * their content, and the combobox holds the highlight. A container of the full computed height
 * keeps the scrollbar right, with the drawn rows placed absolutely in it. Hovering over a row that
 * has a full path opens a tooltip beside it.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { type ReactNode, useEffect, useState } from "react";
import { defineStyles } from "../../kit/index.ts";
import { PositionedLayer } from "../../kit/popups/positioned-layer.tsx";
import { Option, OptionList } from "../../kit/selectors/option-list.tsx";
import type { Combobox } from "../../kit/selectors/use-combobox.ts";
import { floatingShadow } from "../../kit/shared-rules.ts";
import { OptionPath } from "./option-path.tsx";

/**
 * Used both for the CSS height and for the virtualizer's estimate, which must agree or rows would
 * overlap or leave gaps. With the padding, 10 rows take 5 + 10 * 40 + 5 = 410 pixels and the row
 * at index 3 starts at 5 + 3 * 40 = 125.
 */
const ROW_HEIGHT = 40;
const LIST_PADDING = 5;
/**
 * Rows drawn beyond each edge of the visible part, so that short scrolls do not show blanks.
 */
const OVERSCAN_COUNT = 8;

const useStyles = defineStyles()({
  list: { overflowX: "hidden", paddingBlock: 0 },
  rows: { position: "relative" },
  row: { position: "absolute", insetInline: 0, height: ROW_HEIGHT },
  fullPath: {
    maxWidth: 360,
    padding: 10,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--card-c)",
    boxShadow: floatingShadow,
    color: "var(--text-primary)",
    fontSize: 14,
    pointerEvents: "none",
  },
});

interface ListboxProps {
  combobox: Combobox;
  anchor: HTMLElement;
  rowCount: number;
  /** `fullPath` is shown beside the row while the pointer is over it. */
  getRow: (index: number) => { content: ReactNode; isChosen?: boolean; fullPath?: string[] };
}

/** The suggestions under a field; only those in view are drawn. */
export function VirtualizedListbox({ combobox, anchor, rowCount, getRow }: ListboxProps) {
  const { classes } = useStyles();
  const { highlighted } = combobox;
  // Kept in state so that the list renders again once its element exists; until then the
  // virtualizer has nothing to measure.
  const [list, setList] = useState<HTMLElement | null>(null);
  // Holds the hovered element as the tooltip's anchor. Scrolling clears it, and since a row can
  // also be removed while hovered, the tooltip is drawn only while its row is still in the
  // document.
  const [popup, setPopup] = useState<{ row: Element; path: string[] }>();
  const virtualizer = useVirtualizer({
    count: rowCount,
    getScrollElement: () => list,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN_COUNT,
    paddingStart: LIST_PADDING,
    paddingEnd: LIST_PADDING,
  });
  // Handles jumps to rows that do not exist in the document yet, such as End in a long list: there
  // is no element to scroll to, so the virtualizer has to move by index.
  useEffect(() => {
    // A drawn row comes into view by itself.
    if (!virtualizer.getVirtualItems().some(({ index }) => index === highlighted)) {
      virtualizer.scrollToIndex(highlighted);
    }
  }, [virtualizer, highlighted]);

  return (
    <>
      <OptionList
        ref={setList}
        combobox={combobox}
        anchor={anchor}
        fullWidth
        className={classes.list}
        onScroll={() => setPopup(undefined)}
      >
        <div className={classes.rows} style={{ height: virtualizer.getTotalSize() }}>
          {virtualizer.getVirtualItems().map(({ index, start }) => {
            // Runs for drawn rows only, so a long list does not build the paths of all its
            // options.
            const { content, isChosen, fullPath } = getRow(index);
            return (
              <Option
                key={index}
                combobox={combobox}
                index={index}
                isChosen={isChosen}
                className={classes.row}
                style={{ top: start }}
                onMouseEnter={({ currentTarget }) =>
                  setPopup(fullPath && { row: currentTarget, path: fullPath })
                }
                onMouseLeave={() => setPopup(undefined)}
              >
                {content}
              </Option>
            );
          })}
        </div>
      </OptionList>
      {popup?.row.isConnected && (
        <PositionedLayer
          anchor={popup.row}
          position={{ placement: "left-start", offset: [0, 10], windowMargin: 8 }}
          role="tooltip"
          className={classes.fullPath}
        >
          <OptionPath path={popup.path} isWrapped />
        </PositionedLayer>
      )}
    </>
  );
}
