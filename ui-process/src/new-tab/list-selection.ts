/** The selected ids in the order in which they were selected, and the row from which a range begins. */
export interface ListSelection {
  ids: readonly number[];
  anchor?: number;
}

export const emptySelection: ListSelection = { ids: [] };

export const selectOnly = (id: number): ListSelection => ({ ids: [id], anchor: id });

type Modifiers = Pick<MouseEvent, "ctrlKey" | "metaKey" | "shiftKey" | "altKey">;

export function selectByClick(
  selection: ListSelection,
  listedIds: readonly number[],
  id: number,
  { ctrlKey, metaKey, shiftKey, altKey }: Modifiers,
): ListSelection {
  const { ids, anchor } = selection;
  const isCommand = ctrlKey || metaKey;
  // These combinations change nothing.
  if (altKey || (isCommand && shiftKey)) return selection;
  // Toggles one id and leaves the anchor alone, even if the anchor's own id is taken out.
  if (isCommand)
    return { anchor, ids: ids.includes(id) ? ids.filter((other) => other !== id) : [...ids, id] };
  if (!shiftKey || anchor === undefined) return selectOnly(id);
  const ends = [listedIds.indexOf(anchor), listedIds.indexOf(id)];
  // Anchor 4 and a click on 2 in [1, 2, 3, 4] give the ends [3, 1], so the slice from 1 to 4 is
  // [2, 3, 4]. An end missing from the list empties the selection.
  return { anchor, ids: ends.includes(-1) ? [] : listedIds.slice(Math.min(...ends), Math.max(...ends) + 1) };
}
