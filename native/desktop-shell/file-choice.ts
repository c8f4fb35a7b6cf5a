/** Which files or folders the user is asked for. */
export interface FileChoice {
  kind: "open" | "save";
  title?: string;
  /** The label of the confirm button. */
  buttonLabel?: string;
  /** A folder, or for saving a file, to start from. */
  defaultPath?: string;
  filters?: { name: string; extensions: string[] }[];
  /** The default is "files". */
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
  /** The folders from the root down to and including this one. */
  trail: { name: string; path: string }[];
  entries: FolderEntry[];
}

export interface FoundPath {
  path: string;
  /** Undefined if the path does not exist yet. */
  kind: "folder" | "file" | undefined;
}
