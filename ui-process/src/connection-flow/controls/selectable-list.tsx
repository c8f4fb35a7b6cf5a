import { useVirtualizer } from "@tanstack/react-virtual";
import {
  Children,
  cloneElement,
  isValidElement,
  type ReactElement,
  type ReactNode,
  type Ref,
  useEffect,
  useRef,
} from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import { chosenFrame, innerFocusRing } from "../../kit/shared-rules.ts";
import { useFlowKeys } from "./use-flow-keys.ts";

interface RowProps {
  selected?: boolean;
  ref?: Ref<HTMLElement>;
}

interface SelectableListProps {
  /** Rows, each with a `selected` flag. */
  children: ReactNode;
  isTabActive: boolean;
  rowHeight?: number;
  /** Called for the up arrow on the first row, or when no row is selected. */
  onKeyUpWhenNoItems?: () => void;
  getFirstRef?: (row: HTMLElement | null) => void;
  label: string;
  className?: string;
}

const GAP = 10;

const useStyles = defineStyles()({
  frame: { position: "relative", minHeight: 0, overflowY: "auto", scrollbarWidth: "none" },
  masked: { maskImage: "var(--cf-list-shadow-mask)" },
  all: { position: "relative", width: "100%" },
  place: { position: "absolute", top: 0, left: 0, width: "100%" },
});

/** A list of which one row is chosen, by the pointer or the arrows. */
export function SelectableList({
  children,
  isTabActive,
  rowHeight = 68,
  onKeyUpWhenNoItems,
  getFirstRef,
  label,
  className,
}: SelectableListProps) {
  const { classes, cx } = useStyles();
  const frame = useRef<HTMLDivElement>(null);
  const rows = Children.toArray(children).filter(isValidElement) as ReactElement<RowProps>[];
  const elements = useRef<(HTMLElement | null)[]>([]);
  const selectedIndex = rows.findIndex(({ props }) => props.selected);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => frame.current,
    estimateSize: () => rowHeight + GAP,
  });
  useEffect(() => {
    if (selectedIndex >= 0) virtualizer.scrollToIndex(selectedIndex, { align: "auto" });
  }, [virtualizer, selectedIndex]);

  const height = rows.length * (rowHeight + GAP) - GAP;
  const isOverflowing = frame.current !== null && height > frame.current.clientHeight + 1;
  return (
    <div
      ref={frame}
      role="listbox"
      aria-label={label}
      className={cx(classes.frame, isOverflowing && classes.masked, className)}
      style={{ height, flexShrink: 1 }}
    >
      <div className={classes.all} style={{ height }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => (
          <div
            key={index}
            className={classes.place}
            style={{ height: rowHeight, transform: `translateY(${start}px)` }}
          >
            {cloneElement(rows[index]!, {
              ref: (element: HTMLElement | null) => {
                elements.current[index] = element;
                if (index === 0) getFirstRef?.(element);
              },
            })}
          </div>
        ))}
      </div>
      {isTabActive && (
        <ListKeyboardNavigation
          selectedIndex={selectedIndex}
          childrenRefs={elements.current}
          count={rows.length}
          onKeyUpWhenNoItems={onKeyUpWhenNoItems}
        />
      )}
    </div>
  );
}

interface NavigationProps {
  selectedIndex: number;
  childrenRefs: readonly (HTMLElement | null)[];
  count: number;
  /** Whether the focus wraps around from the last row to the first. */
  isInfinite?: boolean;
  onKeyUpWhenNoItems?: () => void;
}

/** Moves the focus between a list's rows with the arrow keys, wherever in the flow the focus is. */
function ListKeyboardNavigation({
  selectedIndex,
  childrenRefs,
  count,
  isInfinite = false,
  onKeyUpWhenNoItems,
}: NavigationProps) {
  useFlowKeys(true, (event) => {
    const step = { ArrowUp: -1, ArrowDown: 1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const next = selectedIndex + step;
    if (next >= 0 && next < count) childrenRefs[next]?.focus();
    else if (isInfinite) childrenRefs[(next + count) % count]?.focus();
    else if (step === -1) onKeyUpWhenNoItems?.();
  });
  return null;
}

const useRowStyles = defineStyles()({
  row: {
    display: "flex",
    alignItems: "center",
    gap: 12,
    width: "100%",
    height: "100%",
    padding: "0 15px",
    border: "none",
    borderRadius: "var(--corner-radius-large)",
    background: "var(--cf-list-item-background)",
    boxShadow: "inset 0 0 0 2px transparent",
    color: "var(--text-primary)",
    cursor: "default",
    font: "inherit",
    textAlign: "left",
    transition: "box-shadow 0.1s",
    "&:focus-visible": innerFocusRing,
  },
  selected: { "&, &:focus-visible": { outline: "none", ...chosenFrame } },
});

interface ListRowProps extends RowProps {
  onSelect: () => void;
  onDoubleClick?: () => void;
  children: ReactNode;
}

/** A row that is chosen by a click, or when the arrows bring the focus to it. */
export function ListRow({ selected, onSelect, onDoubleClick, children, ref }: ListRowProps) {
  const { classes, cx } = useRowStyles();
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the list handles the arrow keys, and the page handles Enter
    <div
      ref={ref as Ref<HTMLDivElement>}
      role="option"
      aria-selected={selected}
      tabIndex={-1}
      className={cx(classes.row, selected && classes.selected)}
      onFocus={onSelect}
      onClick={onSelect}
      onDoubleClick={onDoubleClick}
    >
      {children}
    </div>
  );
}
