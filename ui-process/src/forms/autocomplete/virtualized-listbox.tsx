import { useVirtualizer } from "@tanstack/react-virtual";
import { type ReactNode, useEffect, useState } from "react";
import { defineStyles } from "../../kit/index.ts";
import { PositionedLayer } from "../../kit/popups/positioned-layer.tsx";
import { OptionPath } from "./option-path.tsx";

const ROW_HEIGHT = 40;
const MAX_LIST_HEIGHT = 192;
const OVERSCAN_COUNT = 8;

const surface = {
  borderRadius: "var(--corner-radius-large)",
  background: "var(--card-c)",
  boxShadow: "0 0 0 1px var(--border-light), 0 5px 20px rgb(0 0 0 / 15%)",
  color: "var(--text-primary)",
  fontSize: 14,
};

const useStyles = defineStyles()({
  frame: { ...surface, padding: 5 },
  list: { position: "relative", overflowX: "hidden", overflowY: "auto" },
  row: {
    position: "absolute",
    insetInline: 0,
    display: "flex",
    alignItems: "center",
    height: ROW_HEIGHT,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-medium)",
    cursor: "default",
  },
  highlighted: { background: "var(--surface-additional-light)" },
  fullPath: { ...surface, maxWidth: 360, padding: 10, pointerEvents: "none" },
});

interface ListboxProps {
  id: string;
  anchor: HTMLElement;
  rowCount: number;
  /** `fullPath` is shown beside the row while the pointer is over it. */
  getRow: (index: number) => { content: ReactNode; isChosen?: boolean; fullPath?: string[] };
  highlighted: number;
  onHighlight: (index: number) => void;
  onChoose: (index: number) => void;
}

/** The suggestions under a field. The focus stays in the field. */
export function VirtualizedListbox({ id, anchor, rowCount, getRow, highlighted, ...handlers }: ListboxProps) {
  const { classes, cx } = useStyles();
  const [list, setList] = useState<HTMLElement | null>(null);
  const [popup, setPopup] = useState<{ row: Element; path: string[] }>();
  const virtualizer = useVirtualizer({
    count: rowCount,
    getScrollElement: () => list,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN_COUNT,
  });
  useEffect(() => {
    // The row under the pointer is in view already; scrolling would put another one there.
    if (!list?.children[0]?.children.namedItem(`${id}-${highlighted}`)?.matches(":hover")) {
      virtualizer.scrollToIndex(highlighted);
    }
  }, [virtualizer, list, id, highlighted]);

  return (
    <PositionedLayer
      anchor={anchor}
      position={{ placement: "bottom-start", offset: [0, 5], flips: true }}
      className={classes.frame}
      style={{ width: anchor.offsetWidth }}
      onMouseDown={(event) => event.preventDefault()}
    >
      <div
        ref={setList}
        id={id}
        role="listbox"
        tabIndex={-1}
        className={classes.list}
        style={{ height: Math.min(rowCount * ROW_HEIGHT, MAX_LIST_HEIGHT) }}
        onScroll={() => setPopup(undefined)}
      >
        <div style={{ height: virtualizer.getTotalSize() }}>
          {virtualizer.getVirtualItems().map(({ index, start }) => {
            const { content, isChosen = false, fullPath } = getRow(index);
            return (
              // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the field takes the keys
              <div
                key={index}
                id={`${id}-${index}`}
                role="option"
                aria-selected={isChosen}
                className={cx(classes.row, index === highlighted && classes.highlighted)}
                style={{ top: start }}
                onMouseMove={() => handlers.onHighlight(index)}
                onMouseEnter={({ currentTarget }) =>
                  setPopup(fullPath && { row: currentTarget, path: fullPath })
                }
                onMouseLeave={() => setPopup(undefined)}
                onClick={() => handlers.onChoose(index)}
              >
                {content}
              </div>
            );
          })}
        </div>
      </div>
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
    </PositionedLayer>
  );
}
