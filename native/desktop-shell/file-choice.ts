/** Which files or folders the user is asked for. */
export interface FileChoice {
  kind: "open" | "save";
  title?: string;
  /** The text of the button that takes the choice. */
  buttonLabel?: string;
  /** A folder, or for saving a file, to start from. */
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
  /** Files where neither is named. */
  chooses?: "files" | "folders";
  allowsSeveral?: boolean;
  showsHidden?: boolean;
}

export interface FolderEntry {
  name: string;
  path: string;
  isFolder: boolean;
  size: number;
  modifiedAt: Date;
}

export interface FolderContent {
  path: string;
  /** The folders on the way from the root to here, with this one. */
  trail: { name: string; path: string }[];
  entries: FolderEntry[];
}

export interface FoundPath {
  path: string;
  /** Nothing when nothing is there yet. */
  kind: "folder" | "file" | undefined;
}
