export interface Index {
  name: string;
  isUnique: boolean;
}

export interface Indexes {
  /** The member that is the row's key; none when keys are given from outside the row. */
  key: string | null;
  /** The table hands out the keys of new rows: whole numbers, none of them twice. */
  isAutomatic: boolean;
  others: Index[];
}

/**
 * Reads the text in which a table's indexes are written: the key first, then the others, parted by commas. "++"
 * marks a key that the table hands out, "&" an index in which no value stands twice, an empty first entry keys that
 * are given from outside.
 */
export function parseIndexes(text: string): Indexes {
  const [key = "", ...others] = text.split(",").map((entry) => entry.trim());
  const name = key.replace(/^(\+\+|&)/, "");
  return {
    key: name || null,
    isAutomatic: key.startsWith("++"),
    others: others
      .map((entry) => ({ name: entry.replace("&", ""), isUnique: entry.startsWith("&") }))
      .filter((index) => index.name !== name),
  };
}
