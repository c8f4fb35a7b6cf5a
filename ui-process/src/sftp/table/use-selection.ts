import { useMemo, useRef, useState } from "react";
import type { FileEntry } from "#shared/files/file-entry.ts";
import { type HeldKeys, selectEntries } from "../../base/desktop/folder-listing.ts";

export type Selection = ReturnType<typeof useSelection>;

/** The selection among a table's rows. It is held by name, so that it survives a refresh, until the folder changes. */
export function useSelection(rows: FileEntry[], path: string) {
  const [state, setState] = useState({ path, names: [] as string[] });
  if (state.path !== path) setState({ path, names: [] });
  const { names } = state;
  const setNames = (names: string[]) => setState({ path, names });

  const place = useRef(-1);
  const derived = useMemo(() => {
    const selected = new Set(names);
    const cursor = rows.findIndex(({ filename }) => filename === names.at(-1));
    // The rows that are selected with it may be deleted together.
    if (cursor !== -1)
      place.current = rows.slice(0, cursor).filter(({ filename }) => !selected.has(filename)).length;
    return {
      has: (entry: FileEntry | undefined) => entry !== undefined && selected.has(entry.filename),
      /** What the file actions work on: the selected rows that are shown, and are real entries. */
      items: rows.filter(({ filename, isSelectable }) => isSelectable && selected.has(filename)),
      /** The position of the row that the keyboard moves from; -1 for none. */
      cursor,
      /** The position of the row that has taken the place of a deleted one, from which the keyboard goes on; else -1. */
      successor: cursor === -1 && names.length > 0 ? Math.min(place.current, rows.length - 1) : -1,
    };
  }, [rows, names]);

  return {
    ...derived,
    select: (name: string, held: HeldKeys = {}) =>
      setNames(
        selectEntries(
          names,
          name,
          rows.map(({ filename }) => filename),
          held,
        ),
      ),
    selectAll: () =>
      setNames(rows.filter(({ isSelectable }) => isSelectable).map(({ filename }) => filename)),
    clear: () => setNames([]),
  };
}
