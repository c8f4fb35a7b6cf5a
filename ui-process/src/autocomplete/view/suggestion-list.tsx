import { useVirtualizer } from "@tanstack/react-virtual";
import { useLayoutEffect, useRef } from "react";
import { defineStyles } from "../../kit/define-styles.ts";
import type { SuggestionMatch } from "../suggestions/suggestion.ts";
import { describeSuggestion } from "./describe-suggestion.tsx";
import { SuggestionOption } from "./suggestion-rows.tsx";

interface SuggestionListProps {
  options: SuggestionMatch[];
  activeIndex: number;
  rowHeight: number;
  maxHeight: number;
  onOptionClick(index: number): void;
}

const useStyles = defineStyles()({
  list: { overflowY: "auto", scrollbarWidth: "none", overscrollBehavior: "contain", overflowAnchor: "none" },
});

/** Only the rows in view are on the page: a line may match thousands of snippets. */
export function SuggestionList({
  options,
  activeIndex,
  rowHeight,
  maxHeight,
  onOptionClick,
}: SuggestionListProps) {
  const { classes } = useStyles();
  const list = useRef<HTMLDivElement>(null);
  const count = options.length;
  const virtualizer = useVirtualizer({
    count,
    getScrollElement: () => list.current,
    estimateSize: () => rowHeight,
    overscan: 2,
    // The list's own height follows the number of rows; this is the most that it shows.
    initialRect: { width: 0, height: maxHeight },
    observeElementRect: () => {},
  });
  useLayoutEffect(() => {
    const element = list.current!;
    if (activeIndex === -1) {
      // Setting it forces a layout, which would be at every key.
      if (virtualizer.scrollOffset) element.scrollTop = 0;
      return;
    }
    const top = activeIndex * rowHeight;
    element.scrollTop = Math.min(top, Math.max(element.scrollTop, top + rowHeight - element.clientHeight));
  }, [activeIndex, options, rowHeight, virtualizer]);

  const shown = virtualizer.getVirtualItems();
  return (
    <div
      ref={list}
      role="listbox"
      aria-label="Terminal autocompletion popup"
      tabIndex={-1}
      className={classes.list}
      style={{ maxHeight }}
    >
      <div style={{ boxSizing: "border-box", height: count * rowHeight, paddingTop: shown[0]?.start }}>
        {shown.map(({ index }) => (
          <SuggestionOption
            key={index}
            {...describeSuggestion(options[index]!)}
            isActive={index === activeIndex}
            position={index + 1}
            count={count}
            onClick={() => onOptionClick(index)}
          />
        ))}
      </div>
    </div>
  );
}
