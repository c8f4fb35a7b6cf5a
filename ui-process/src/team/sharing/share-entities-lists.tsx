/*
 * Shows the candidates for sharing as collapsible lists with check boxes. The kinds are filtered,
 * then flattened into a single array of headers and records, from which a virtualizer picks the
 * rows to draw. The selection belongs to the parent and changes through a callback, while the set
 * of open kinds is local. Both sets are replaced rather than changed in place, so React notices
 * each change.
 */
import ButtonBase from "@mui/material/ButtonBase";
import { useVirtualizer } from "@tanstack/react-virtual";
import { useEffect, useRef, useState } from "react";
import { Checkbox, defineStyles, entityIcons, Typography } from "../../kit/index.ts";
import { innerFocusRing, scrollingArea } from "../../kit/shared-rules.ts";
import { Chevron } from "../parts/chevron.tsx";
import { type Candidate, type CandidateKind, filterCandidates } from "./share-candidates.ts";

interface ShareEntitiesListsProps {
  kinds: CandidateKind[];
  filter: string;
  /** The keys of the selected candidates. */
  selected: ReadonlySet<string>;
  onChange(selected: ReadonlySet<string>): void;
}

/**
 * Headers and records share this height. The virtualizer computes positions from it and nothing
 * measures the rows, so a record with a second line has to fit in as well.
 */
const ROW_HEIGHT = 45;
/**
 * Divided by the row height this gives 900 / 45 = 20 extra rows above and below the visible ones.
 */
const OVERSCAN_PX = 900;

/**
 * The rows are placed absolutely within the relative container, each at the offset that the
 * virtualizer gives it.
 */
const useStyles = defineStyles()({
  scroller: { flex: 1, minHeight: 0, padding: "0 10px", ...scrollingArea },
  rows: { position: "relative" },
  row: {
    position: "absolute",
    display: "flex",
    alignItems: "center",
    gap: 10,
    width: "100%",
    height: ROW_HEIGHT,
    padding: "0 10px",
    borderRadius: "var(--corner-radius-medium)",
    color: "var(--text-primary)",
    "&:hover": { background: "var(--surface-hover-basic)" },
  },
  record: { paddingLeft: 30 },
  toggle: {
    flex: 1,
    justifyContent: "flex-start",
    gap: 10,
    height: "100%",
    cursor: "default",
    font: "inherit",
    fontSize: 14,
    fontWeight: 700,
    "&:focus-visible": innerFocusRing,
  },
  icon: { flexShrink: 0, width: 16, height: 16, color: "var(--text-secondary)" },
  text: { flex: 1, minWidth: 0 },
});

/**
 * Adds the key if it is absent and removes it if present: {a, b} with b gives {a}, with c gives
 * {a, b, c}. The result is a new set.
 */
const toggled = (set: ReadonlySet<string>, key: string) => set.symmetricDifference(new Set([key]));

/** One collapsible list for each kind of record. Their rows are drawn as one list, and only near the view. */
export function ShareEntitiesLists({ kinds, filter, selected, onChange }: ShareEntitiesListsProps) {
  const { classes, cx } = useStyles();
  const scroller = useRef<HTMLDivElement>(null);
  const [opened, setOpened] = useState<ReadonlySet<string>>(new Set());
  // A kind without a match loses its header too, and so does an empty kind when there is no
  // filter.
  const lists = kinds
    .map((kind) => ({ kind, matches: filterCandidates(kind.candidates, filter) }))
    .filter(({ matches }) => matches.length > 0);
  // Typing opens the kinds that have matches. The effect runs on a change of the filter alone, so
  // the user can close a kind again meanwhile, and clearing the filter leaves the open ones open.
  useEffect(() => {
    if (filter) setOpened(opened.union(new Set(lists.map(({ kind }) => kind.title))));
  }, [filter]);

  // A row without a candidate is a header. With 3 and 2 matches and only the first kind open,
  // there are 1 + 3 + 1 = 5 rows.
  const rows = lists.flatMap(({ kind, matches }): { kind: CandidateKind; candidate?: Candidate }[] => [
    { kind },
    ...(opened.has(kind.title) ? matches.map((candidate) => ({ kind, candidate })) : []),
  ]);
  const virtualizer = useVirtualizer({
    count: rows.length,
    // A function, because the ref is still null during the first render.
    getScrollElement: () => scroller.current,
    estimateSize: () => ROW_HEIGHT,
    overscan: OVERSCAN_PX / ROW_HEIGHT,
  });

  const iconOf = ({ entityName }: CandidateKind) => {
    const { icon: Icon } = entityIcons[entityName]!;
    return <Icon className={classes.icon} />;
  };

  const drawHeader = (kind: CandidateKind, top: number) => {
    // These are the keys of the whole kind, including records that a filter would hide. The check
    // box that acts on them is therefore drawn only without a filter.
    const keys = new Set(kind.candidates.map(({ key }) => key));
    // The selection spans several kinds, so it is cut down to this one. Of 4 keys, 0 selected
    // shows an empty box and a click selects all 4; 2 shows the mixed state and a click clears
    // them; 4 shows a tick and a click clears them too.
    const count = keys.intersection(selected).size;
    const isOpen = opened.has(kind.title);
    return (
      <div key={kind.title} className={classes.row} style={{ top }}>
        <ButtonBase
          disableRipple
          aria-expanded={isOpen}
          className={classes.toggle}
          onClick={() => setOpened(toggled(opened, kind.title))}
        >
          <Chevron isOpen={isOpen} />
          {iconOf(kind)}
          {kind.title}
        </ButtonBase>
        {!filter && (
          <>
            <Typography color="secondary">{count}</Typography>
            <Checkbox
              checked={count === keys.size}
              indeterminate={count > 0 && count < keys.size}
              slotProps={{ input: { "aria-label": kind.title } }}
              onChange={() => onChange(count === 0 ? selected.union(keys) : selected.difference(keys))}
            />
          </>
        )}
      </div>
    );
  };

  // The row is a label around its check box, so a click anywhere on it toggles the record.
  const drawRecord = (kind: CandidateKind, { key, label, secondLine }: Candidate, top: number) => (
    // biome-ignore lint/a11y/noLabelWithoutControl: the check box holds the input
    <label key={key} className={cx(classes.row, classes.record)} style={{ top }}>
      {iconOf(kind)}
      <div className={classes.text}>
        <Typography ellipsis>{label}</Typography>
        {secondLine && (
          <Typography variant="body2" color="secondary">
            {secondLine}
          </Typography>
        )}
      </div>
      <Checkbox checked={selected.has(key)} onChange={() => onChange(toggled(selected, key))} />
    </label>
  );

  // The inner element is as tall as the full list, so the scroll bar fits the rows that are not
  // drawn as well.
  return (
    <div ref={scroller} className={classes.scroller}>
      <div className={classes.rows} style={{ height: virtualizer.getTotalSize() }}>
        {virtualizer.getVirtualItems().map(({ index, start }) => {
          const { kind, candidate } = rows[index]!;
          return candidate ? drawRecord(kind, candidate, start) : drawHeader(kind, start);
        })}
      </div>
    </div>
  );
}
