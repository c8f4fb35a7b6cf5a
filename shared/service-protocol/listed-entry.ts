/** A name in a folder, as far as completing a path needs it. A link to a folder counts as a folder. */
export interface ListedEntry {
  name: string;
  kind: "folder" | "filepath" | "symlink";
}

/** A listing ends here, however many entries the folder has. */
export const MOST_LISTED_ENTRIES = 5000;
