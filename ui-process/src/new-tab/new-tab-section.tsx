import { useVirtualizer } from "@tanstack/react-virtual";
import type { KeyboardEvent, MouseEvent } from "react";
import { type ReactNode, type RefObject, useEffect, useMemo, useState } from "react";
import { adaptiveTerminalColorsTokens } from "../kit/colors/adaptive-colors.ts";
import { defineStyles } from "../kit/define-styles.ts";
import { ellipsis } from "../kit/shared-rules.ts";
import { emptySelection, type ListSelection, selectByClick, selectOnly } from "./list-selection.ts";

const ROW_HEIGHT = 40;

const useStyles = defineStyles()({
  section: {
    display: "flex",
    flexDirection: "column",
    // A short list keeps its rows in view beside a long one.
    flex: "1 1 0",
    minHeight: 0,
    maxHeight: "max-content",
    padding: 8,
    borderRadius: "var(--corner-radius-large)",
    background: "var(--entity-item-background)",
  },
  header: {
    display: "flex",
    flexShrink: 0,
    alignItems: "center",
    gap: 8,
    height: 40,
    padding: "0 4px 4px 12px",
  },
  title: { flex: 1, margin: 0, fontSize: 14, fontWeight: 600 },
  list: { overflowY: "auto", outline: "none", borderRadius: "var(--corner-radius-small-medium)" },
  rows: { position: "relative" },
  row: {
    position: "absolute",
    inset: "0 0 auto",
    display: "flex",
    alignItems: "center",
    gap: 10,
    height: ROW_HEIGHT - 2,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-small-medium)",
    fontSize: 14,
    userSelect: "none",
    [adaptiveTerminalColorsTokens.systemIconColor.name]: "var(--text-secondary)",
    "--row-button-color": "var(--text-secondary)",
    "&:hover": { background: "var(--surface-hover-basic)" },
    "&[aria-selected=true]": {
      background: "var(--surface-accent)",
      "--row-button-color": "var(--text-accent)",
    },
  },
  label: { flex: 1, minWidth: 0, ...ellipsis },
  detail: { flexShrink: 0, color: "var(--text-secondary)", fontSize: 12 },
});

/** The classes of a row's label and of the text at its end. */
export const useRowTextClasses = () => useStyles().classes;

export type SubmitReason = "Double-click" | "Enter";

/** The selection of a section, which lasts only while its tab is on screen. */
export function useSectionSelection(onScreen: boolean) {
  const [selection, setSelection] = useState(emptySelection);
  if (!onScreen && selection.ids.length > 0) setSelection(emptySelection);
  return [selection, setSelection] as const;
}

/** The records of these ids, in the order of the ids; those that have gone are left out. */
export const pickByIds = <Item extends { local_id: number | null }>(
  items: readonly Item[],
  ids: readonly number[],
): Item[] => ids.flatMap((id) => items.find(({ local_id }) => local_id === id) ?? []);

interface NewTabSectionProps<Item> {
  title: string;
  items: readonly Item[];
  selection: ListSelection;
  onSelect: (selection: ListSelection) => void;
  onSubmit: (items: Item[], reason: SubmitReason) => void;
  /** Buttons beside the title. */
  actions?: ReactNode;
  listRef: RefObject<HTMLDivElement | null>;
  /** The row that must be in view. */
  shownId?: number;
  children: (item: Item) => ReactNode;
}

/** A titled list whose rows are selected and submitted; only those in view are drawn. */
export function NewTabSection<Item extends { local_id: number | null }>({
  title,
  items,
  selection,
  onSelect,
  onSubmit,
  actions,
  listRef,
  shownId,
  children: drawItem,
}: NewTabSectionProps<Item>) {
  const { classes } = useStyles();
  const ids = useMemo(() => items.map(({ local_id }) => local_id!), [items]);
  const virtualizer = useVirtualizer({
    count: ids.length,
    getScrollElement: () => listRef.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: 5,
  });
  const shownIndex = shownId === undefined ? -1 : ids.indexOf(shownId);
  useEffect(() => {
    if (shownIndex !== -1) virtualizer.scrollToIndex(shownIndex, { behavior: "smooth" });
  }, [shownIndex, virtualizer]);

  const submit = (submittedIds: readonly number[], reason: SubmitReason) => {
    onSelect(emptySelection);
    onSubmit(pickByIds(items, submittedIds), reason);
  };
  const handleClick = (id: number, event: MouseEvent) => {
    if (event.detail === 2) submit([id], "Double-click");
    else if (event.detail < 2) onSelect(selectByClick(selection, ids, id, event));
  };
  const handleKey = (event: KeyboardEvent) => {
    if (event.target !== event.currentTarget || event.altKey || event.ctrlKey || event.metaKey) return;
    // An Enter that is still held after it has confirmed a new name must not open what has that name.
    if (event.key === "Enter" && !event.repeat && selection.ids.length > 0) {
      event.preventDefault();
      submit(selection.ids, "Enter");
    }
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    const index = Math.min(
      Math.max(0, ids.indexOf(selection.ids.at(-1) ?? Number.NaN) + step),
      ids.length - 1,
    );
    onSelect(selectOnly(ids[index]!));
    virtualizer.scrollToIndex(index);
  };

  return (
    <section
      aria-label={title}
      className={classes.section}
      onBlur={({ currentTarget, relatedTarget }) => {
        // Another window has come to the front, or an editor in a row has closed.
        if (!document.hasFocus() || currentTarget.contains(relatedTarget)) return;
        onSelect(emptySelection);
      }}
    >
      <header className={classes.header}>
        <h2 className={classes.title}>{title}</h2>
        {actions}
      </header>
      <div
        ref={listRef}
        role="listbox"
        aria-label={title}
        aria-multiselectable
        tabIndex={0}
        className={classes.list}
        onKeyDown={handleKey}
        onFocus={({ target, currentTarget }) => {
          // A user who arrives by Tab must see where the focus is.
          const isByKeyboard = target === currentTarget && target.matches(":focus-visible");
          if (isByKeyboard && selection.ids.length === 0) onSelect(selectOnly(ids[0]!));
        }}
      >
        <div className={classes.rows} style={{ height: virtualizer.getTotalSize() }}>
          {virtualizer.getVirtualItems().map(({ index, start }) => (
            // biome-ignore lint/a11y: the list has the focus and takes the keys
            <div
              key={ids[index]}
              role="option"
              aria-selected={selection.ids.includes(ids[index]!)}
              className={classes.row}
              style={{ transform: `translateY(${start}px)` }}
              onClick={(event) => handleClick(ids[index]!, event)}
            >
              {drawItem(items[index]!)}
            </div>
          ))}
        </div>
      </div>
    </section>
  );
}
