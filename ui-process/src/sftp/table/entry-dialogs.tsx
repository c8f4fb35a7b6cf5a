import type { FileEntry } from "#shared/files/file-entry.ts";
import { promisifiedInputDialog, requestConfirmDialog } from "../../base/dialogs/promised-dialogs.ts";
import { formatEntitiesCountsWithNumbers } from "../../kit/index.ts";

/** `neighbours` are all entries of the folder, hidden and filtered ones too. */
const nameValidator = (neighbours: FileEntry[], ownName?: string) => (name: string) => {
  if (name === "") return "Required";
  if (name.includes("/")) return 'A name cannot contain "/"';
  const isTaken = name === "." || name === ".." || neighbours.some(({ filename }) => filename === name);
  return isTaken && name !== ownName ? "Name is already used" : "";
};

// Each of these rejects with `UserCancelDialogueError` when the user closes it.

export const requestNewName = ({ filename }: FileEntry, neighbours: FileEntry[]): Promise<string> =>
  promisifiedInputDialog({
    title: "Rename",
    text: "New filename *",
    value: filename,
    validator: nameValidator(neighbours, filename),
  });

export const requestFolderName = (neighbours: FileEntry[]): Promise<string> =>
  promisifiedInputDialog({
    title: "New Folder",
    text: "Folder name *",
    validator: nameValidator(neighbours),
  });

/** Names the host, as both panels may show the same file names. */
export function confirmDeletion(entries: FileEntry[], hostName: string): Promise<unknown> {
  const folders = entries.filter(({ isDirectory }) => isDirectory).length;
  const counts = formatEntitiesCountsWithNumbers([
    { count: folders, singular: "folder", plural: "folders" },
    { count: entries.length - folders, singular: "file", plural: "files" },
  ]);
  return requestConfirmDialog({
    title: `Delete ${counts}`,
    text: (
      <>
        <b>{entries.length === 1 ? entries[0]!.filename : counts}</b> will be deleted from <b>{hostName}</b>
        {folders > 0 && `, with everything in the ${folders === 1 ? "folder" : "folders"}`}. This cannot be
        undone.
      </>
    ),
    confirmButtonTitle: "Delete",
    cancelButtonTitle: "Cancel",
    buttonColor: "destructive",
  });
}
