/*
 * Runs `selectByClick` through a table of clicks on a list of the ids 1 to 4. Only the resulting
 * ids are compared, not the anchor.
 */
import assert from "node:assert/strict";
import { test } from "node:test";
import { type ListSelection, selectByClick } from "./list-selection.ts";

test("clicks select by their modifier keys", () => {
  const keys = { ctrlKey: false, metaKey: false, shiftKey: false, altKey: false };
  // Order matters in the expected ids: a command click appends, giving [3, 1], while a range
  // follows the list, giving [2, 3, 4].
  const cases: [before: ListSelection, id: number, held: Partial<typeof keys>, ids: number[]][] = [
    [{ ids: [1, 2], anchor: 1 }, 3, {}, [3]],
    [{ ids: [3], anchor: 3 }, 1, { metaKey: true }, [3, 1]],
    [{ ids: [3, 1], anchor: 3 }, 3, { ctrlKey: true }, [1]],
    [{ ids: [4, 1], anchor: 4 }, 2, { shiftKey: true }, [2, 3, 4]],
    [{ ids: [4] }, 2, { shiftKey: true }, [2]],
    [{ ids: [9], anchor: 9 }, 2, { shiftKey: true }, []],
    [{ ids: [1], anchor: 1 }, 3, { shiftKey: true, ctrlKey: true }, [1]],
    [{ ids: [1], anchor: 1 }, 3, { altKey: true }, [1]],
  ];
  for (const [before, id, held, ids] of cases) {
    assert.deepEqual(
      selectByClick(before, [1, 2, 3, 4], id, { ...keys, ...held }).ids,
      ids,
      JSON.stringify([before, id, held]),
    );
  }
});
