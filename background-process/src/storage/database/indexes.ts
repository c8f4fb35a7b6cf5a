export interface Index {
  name: string;
  isUnique: boolean;
}

export interface Indexes {
  /** The field that is the row's key; null when keys are passed separately. */
  key: string | null;
  /** Whether the table assigns keys to new rows: integers that are never reused. */
  isAutomatic: boolean;
  others: Index[];
}

/**
 * Parses a table's index definition: the key first, then the other indexes, separated by commas. "++" marks an
 * auto-incremented key, "&" a unique index, and an empty first entry a key that is passed separately.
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
