import { useDispatch, useSelector } from "react-redux";
import { UserCancelDialogueError } from "#shared/errors.ts";
import { type FileEntry, isRegularFile } from "#shared/files/file-entry.ts";
import type { RootState } from "#shared/state/root-reducer.ts";
import { setSftpShowHiddenFiles } from "#shared/state/sftp.ts";
import { useViewState } from "../../base/events/view-state.ts";
import type { FileManager } from "../file-manager.ts";
import type { FolderBrowser } from "../panel/folder-browser.ts";
import type { SftpPanel } from "../panel/sftp-panel.ts";
import { useIsLoading } from "../panel/use-is-loading.ts";
import { requestPermissions } from "./edit-permissions-dialog.tsx";
import { confirmDeletion, requestFolderName, requestNewName } from "./entry-dialogs.tsx";
import type { Selection } from "./use-selection.ts";

export interface FileAction {
  title: string;
  onClick: () => void;
  disabled?: boolean;
  isDestructive?: boolean;
  isChecked?: boolean;
}

export interface TableOwners {
  manager: FileManager;
  panel: SftpPanel;
  browser: FolderBrowser;
}

const namesOf = (entries: FileEntry[]) => entries.map(({ filename }) => filename);

/** The commands of a file table, in the groups in which its menus show them. */
export function useFileActions({ manager, panel, browser }: TableOwners, selection: Selection) {
  const dispatch = useDispatch();
  const showHiddenFiles = useSelector((state: RootState) => state.sftp.showHiddenFiles);
  const { entries, path } = useViewState(browser.state);
  const { browser: target } = useViewState(manager.otherPanel(panel).state);
  const isTargetLoading = useIsLoading(target);
  const { items } = selection;
  const first = items[0];
  const only = items.length === 1 ? first : undefined;

  const open = (entry: FileEntry) => void browser.enter(entry, () => panel.opener.open(entry.filename));
  /** Closing a command's dialog ends the command. */
  const asking = (command: () => Promise<void>) => () =>
    void command().catch(UserCancelDialogueError.swallow);

  const rename = asking(async () => {
    const newName = await requestNewName(only!, entries);
    await browser.change((session) =>
      session.rename(only!.filename, newName).then(() => selection.select(newName)),
    );
  });
  const remove = asking(async () => {
    if (!first) return;
    await confirmDeletion(items, panel.hostName);
    const files = items.filter(({ attrs, isLink }) => isLink || isRegularFile(attrs));
    await browser.change((session) => session.delete(namesOf(items), namesOf(files)));
  });
  const makeFolder = asking(async () => {
    const name = await requestFolderName(entries);
    await browser.change((session) => session.newFolder(name).then(() => selection.select(name)));
  });
  const editPermissions = asking(async () => {
    // A link lets everybody do everything. What counts, and is changed, are the permissions of what it leads to. Those
    // that were listed may be old: all that somebody has taken away since would be given back.
    const attrs = await browser.findAttributes(first!);
    if (!attrs) return;
    const mode = await requestPermissions({ entry: { ...first!, attrs }, path });
    if (mode === attrs.mode) return;
    await browser.change((session) => session.editPermissions(first!.filename, mode));
  });

  const contextActions: FileAction[][] = [
    [
      { title: "Open", disabled: !only, onClick: () => open(only!) },
      {
        title: "Open with...",
        disabled: !only || only.isDirectory,
        onClick: () => panel.opener.openWith(only!.filename),
      },
      {
        title: "Copy to target directory",
        disabled: !first || !target || isTargetLoading,
        onClick: () => manager.copyToOtherPanel(panel, items),
      },
    ],
    [
      { title: "Rename", disabled: !only, onClick: rename },
      { title: "Edit Permissions", disabled: !first, onClick: editPermissions },
      { title: "Delete", disabled: !first, isDestructive: true, onClick: remove },
    ],
    [
      { title: "New Folder", onClick: makeFolder },
      { title: "Refresh", onClick: () => browser.refresh() },
    ],
  ];
  const panelActions: FileAction[] = [
    {
      title: "Show Hidden Files",
      isChecked: showHiddenFiles,
      onClick: () => dispatch(setSftpShowHiddenFiles(!showHiddenFiles)),
    },
    { title: "Select All", onClick: selection.selectAll },
    { title: "Close", isDestructive: true, onClick: () => panel.changeHost(null) },
  ];
  return { open, remove, contextActions, allActions: [...contextActions, panelActions] };
}
