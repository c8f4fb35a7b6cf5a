import { useMemo, useState } from "react";
import type { FileEntry } from "#shared/files/file-entry.ts";
import { type HeldKeys, selectEntries } from "../../base/desktop/folder-listing.ts";

export type Selection = ReturnType<typeof useSelection>;

/** The selection among a table's rows. It is held by name, so that it survives a refresh, until the folder changes. */
export function useSelection(rows: FileEntry[], path: string) {
  const [state, setState] = useState({ path, names: [] as string[] });
  if (state.path !== path) setState({ path, names: [] });
  const { names } = state;
  const setNames = (names: string[]) => setState({ path, names });

  const derived = useMemo(() => {
    const selected = new Set(names);
    return {
      has: (entry: FileEntry | undefined) => entry !== undefined && selected.has(entry.filename),
      /** What the file actions work on: the selected rows that are shown, and are real entries. */
      items: rows.filter(({ filename, isSelectable }) => isSelectable && selected.has(filename)),
      /** The position of the row that the keyboard moves from; -1 for none. */
      cursor: rows.findIndex(({ filename }) => filename === names.at(-1)),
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
