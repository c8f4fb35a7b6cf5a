/*
 * Draws the lists of read entities as one virtualized column of headers and tickable rows. Lists
 * and entities are flattened into a single array, and the virtualizer works with its indexes. The
 * ticks live in the machine's context: a click sends an event with a whole new set, which comes
 * back with the next render. Only which lists are turned is kept here.
 */
import { useVirtualizer } from "@tanstack/react-virtual";
import { useCallback, useMemo, useState } from "react";
import { Checkbox, DownArrowIcon, defineStyles, Typography } from "../../kit/index.ts";
import { innerFocusRing, scrollingArea } from "../../kit/shared-rules.ts";
import type { ImportWizard } from "../use-import-state-machine.ts";
import { type ImportList, importLists } from "./import-lists.ts";

/**
 * Serves both the style and the virtualizer. Rows are placed absolutely and never measured, so the
 * two must agree: row 3 starts at 132.
 */
const ROW_HEIGHT = 44;

const useStyles = defineStyles()({
  scroller: { flex: 1, minHeight: 0, ...scrollingArea },
  rows: { position: "relative" },
  row: {
    position: "absolute",
    left: 0,
    display: "flex",
    alignItems: "center",
    gap: 10,
    width: "100%",
    height: ROW_HEIGHT,
    padding: "0 12px",
    borderRadius: "var(--corner-radius-medium)",
    color: "var(--text-secondary)",
    "&:hover": { background: "var(--surface-hover-basic)" },
    "& > svg": { flexShrink: 0 },
  },
  item: { paddingLeft: 32 },
  opener: {
    display: "flex",
    flex: 1,
    alignItems: "center",
    gap: 10,
    height: "100%",
    padding: 0,
    border: "none",
    background: "none",
    color: "inherit",
    font: "inherit",
    "&:focus-visible": innerFocusRing,
  },
  chevron: { width: 10, height: 10, transition: "transform 0.15s" },
  closed: { transform: "rotate(-90deg)" },
  texts: { flex: 1, minWidth: 0 },
  nothing: { padding: 20, textAlign: "center" },
});

/** A list's header, or one of its entities. */
type Row =
  { list: ImportList; entities: readonly unknown[]; isOpen: boolean } | { list: ImportList; entity: unknown };

/** The collapsible lists with their ticks. They scroll as one, and only the rows in view are drawn. */
export function ImportItems({ wizard, filterWord = "" }: { wizard: ImportWizard; filterWord?: string }) {
  const { classes, cx } = useStyles();
  const { context, send } = wizard;
  // Lists start closed, and open while there is a filter: `toggled` holds those that the user has turned.
  const [view, setView] = useState({ filterWord, toggled: new Set<ImportList>() });
  // Setting state while rendering makes React start over before it draws the rows, so no frame
  // shows the old toggles under a new filter. The comparison keeps this from looping.
  if (view.filterWord !== filterWord) setView({ filterWord, toggled: new Set() });

  // Ticks leave rawEntities alone and so don't rebuild the rows. In turn, the entities that the
  // lists take from the context may change only together with rawEntities.
  const rows = useMemo(() => {
    const word = filterWord.toLowerCase();
    // Ports are searched as text, so "22" finds 2222. A missing value becomes an empty text, which
    // no filter word matches.
    const matches = (text?: string | number) => `${text ?? ""}`.toLowerCase().includes(word);
    return importLists.flatMap((list): Row[] => {
      const entities = list
        .entitiesOf(context)
        .filter((entity) => !word || list.textsOf(entity).some(matches));
      if (entities.length === 0) return [];
      // A turned list is the opposite of the default: without a filter it is open, with one it is
      // closed.
      const isOpen = view.toggled.has(list) !== Boolean(word);
      return [{ list, entities, isOpen }, ...(isOpen ? entities.map((entity) => ({ list, entity })) : [])];
    });
  }, [context.rawEntities, filterWord, view]);

  // State instead of a ref, so that the element's arrival causes a render in which the virtualizer
  // can measure it.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const virtualizer = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller,
    estimateSize: useCallback(() => ROW_HEIGHT, []),
    overscan: 4,
  });
  // Computed once per render, because the selection of keys is a newly built union and each
  // visible row asks for it.
  const selectedByList = new Map(importLists.map((list) => [list, list.selectedOf(context)]));

  const drawRow = ({ index, start }: { index: number; start: number }) => {
    const row = rows[index]!;
    const { list } = row;
    const selected = selectedByList.get(list)!;
    // Tests for the property and not for its value, since a tag is a plain string and an empty one
    // would count as false.
    if ("entity" in row) {
      const { title, subtitle } = list.describe(row.entity);
      return (
        // biome-ignore lint/a11y/noLabelWithoutControl: the control is the kit's checkbox
        <label key={index} className={cx(classes.row, classes.item)} style={{ top: start }}>
          <list.icon />
          <span className={classes.texts}>
            <Typography ellipsis color="primary">
              {title}
            </Typography>
            {subtitle && (
              <Typography ellipsis variant="body2" color="secondary">
                {subtitle}
              </Typography>
            )}
          </span>
          <Checkbox
            checked={selected.has(row.entity)}
            onChange={() => send(list.change(toggle(selected, row.entity)))}
          />
        </label>
      );
    }
    // With 2 of 5 ticked the box is indeterminate, a click clears all, and the next one ticks all
    // 5. Count and box are hidden under a filter, because row.entities then holds only the matches
    // and a click would replace the whole selection with them.
    return (
      <div key={list.title} className={classes.row} style={{ top: start }}>
        <button
          type="button"
          aria-expanded={row.isOpen}
          className={classes.opener}
          onClick={() => setView({ filterWord, toggled: toggle(view.toggled, list) })}
        >
          <DownArrowIcon className={cx(classes.chevron, !row.isOpen && classes.closed)} />
          <list.icon />
          <Typography component="span" bold color="primary">
            {list.title}
          </Typography>
        </button>
        {!filterWord && (
          <>
            <Typography color="secondary">{selected.size}</Typography>
            <Checkbox
              slotProps={{ input: { "aria-label": `All ${list.title}` } }}
              checked={selected.size > 0}
              indeterminate={selected.size > 0 && selected.size < row.entities.length}
              onChange={() => send(list.change(new Set(selected.size > 0 ? [] : row.entities)))}
            />
          </>
        )}
      </div>
    );
  };

  // The inner element has the height of all rows, 4400 for 100 of them, so the scrollbar is right
  // although few are drawn.
  return (
    <div ref={setScroller} className={classes.scroller}>
      <div className={classes.rows} style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(drawRow)}
      </div>
      {filterWord && rows.length === 0 && (
        <Typography color="secondary" className={classes.nothing}>
          Nothing matches the filter.
        </Typography>
      )}
    </div>
  );
}

/**
 * Works on a copy, since the given set belongs to the machine's context or to React's state, where
 * a change in place would go unnoticed. Objects are matched by reference.
 */
function toggle<Member>(set: ReadonlySet<Member>, member: Member): Set<Member> {
  const copy = new Set(set);
  // delete tells whether the member was there; if not, it is added.
  if (!copy.delete(member)) copy.add(member);
  return copy;
}
